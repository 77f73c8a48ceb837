/** The signed-in account: what it is, what it may do, and what it has set. */
import { Reputation } from "./user/reputation.ts";

export class OwnAccount extends Reputation {}
