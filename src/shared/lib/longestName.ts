/** What others call themselves and their groups is cut here as it comes in: a notice with a name of 60 kB would bury a chat. */
export const LONGEST_NAME = 128;
