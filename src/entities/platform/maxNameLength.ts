/** What others call themselves and their groups is cut to this as it comes in. */
export const LONGEST_NAME = 128;
