/** The older client's core. So far it does what the other scripts may rely on before they run. */
const page = globalThis as { project_config?: object; _OpenApi?: boolean };

page.project_config ??= {}; // what a site changes in the older client
page._OpenApi ??= false; // true when the older client runs inside a foreign page
