/** Names and parameters of the nodes' methods. */
export const nodeMethods = {
  /** [addresses]; with a second parameter "1", only the main fields are returned. */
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
