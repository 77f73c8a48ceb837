import * as records from "./client/records/index.ts";

const { CommentScore, ...classes } = records;

// "СScore" begins with a Cyrillic letter: the old scripts know it so
Object.assign(globalThis, classes, { СScore: CommentScore });
