import { ResoursesDB } from "./cache/keyValueCache";

Object.assign(globalThis, { ResoursesDB });
