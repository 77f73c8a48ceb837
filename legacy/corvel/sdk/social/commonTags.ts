/** Suggestions while the user types a tag, in addition to the popular tags from the nodes. */
export const commonTags = `
  love followback instagramers socialsteeze tweegram photooftheday 20likes amazing smile follow4follow like4like
  look instalike igers picoftheday food instadaily instafollow followme girl instagood bestoftheday instacool
  carryme follow colorful style swag fun model pretty nature lol dog hair sunset throwbackthursday beach friends
  hot funny blue life art photo cool clouds fitness all_shots textgram family instago igaddict awesome girls my
  bored baby music red green water black party white yum flower night instalove photos pic pics picture pictures
  snapshot beautiful color exposure composition focus capture moment hdr hdrspotters hdrstyles_gf hdri
  hdroftheday hdriphonegraphy hdr_lovers awesome_hdr
`
  .trim()
  .split(/\s+/);
