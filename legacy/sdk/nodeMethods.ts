/** The nodes' names for what the SDK loads, with their parameters. */
export const nodeMethods = {
  /** [addresses]; a second one, "1", leaves out what only a profile's own page shows. */
  profiles: "getuserprofile",
  /** address */
  userState: "getuserstate",
  /** address */
  accountSettings: "getaccountsetting",
  /** [post ids] */
  posts: "getrawtransactionwithmessagebyid",
  /** post id, parent comment id, reader's address, [comment ids] */
  comments: "getcomments",
  /** [collection ids] */
  collections: "getcollectionsbyids",
  /** transaction id, 1 for the verbose form */
  transaction: "getrawtransaction",
  /** name */
  nameOwner: "getuseraddress",
  /** post id */
  postRatings: "getpostscores",
  /** address, [post ids], [comment ids] */
  ownRatings: "getownscores",
  /** address */
  juryCases: "getjuryassigned",
} as const;
