// Replaces the package of that name: see vite.config.ts.
export default (text) => text;
