/** The nodes' names for what the SDK loads, with their parameters. */
export const nodeMethods = {
  /** [addresses] */
  profiles: "getuserprofile",
  /** address, [post ids], [comment ids] */
  ownRatings: "getownscores",
};
