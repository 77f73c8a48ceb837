/** For animations that start fast and end slowly. `x` is the progress from 0 to 1. */
export const easeOutQuint = (x: number): number => 1 - (1 - x) ** 10;
