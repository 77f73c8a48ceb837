/** What others call themselves and their groups is cut to this as it comes in. */
export const MAX_NAME_LENGTH = 128;
