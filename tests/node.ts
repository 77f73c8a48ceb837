/**
 * Newer versions of Node bring parts of a browser. The tests stand for many pages in one process, and a page that they close
 * would keep its locks there: so these are gone, and a test that needs one makes its own.
 */
Reflect.deleteProperty(globalThis, "localStorage");
Reflect.deleteProperty(globalThis, "sessionStorage");
if (globalThis.navigator) Reflect.deleteProperty(Object.getPrototypeOf(navigator), "locks");
