/** Names and parameters of the nodes' methods. */
export const nodeMethods = {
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
  /** address */
  juryCases: "getjuryassigned",
} as const;
