/** Longer names of people and groups are cut when they are received. */
export const MAX_NAME_LENGTH = 128;
