import * as records from "../src/entities/platform/records/index.ts";
import * as display from "./display/index.ts";

const { CommentScore, ...classes } = records;
const { addDisplays, ...displayClasses } = display;
addDisplays();

// "СScore" begins with a Cyrillic letter: the old scripts know it so
Object.assign(globalThis, classes, displayClasses, { СScore: CommentScore });
