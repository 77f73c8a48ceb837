import type { Connect, Plugin } from "vite";

/** Serves the `index.html` of these folders at the folder's name, as static hosts do. */
export function folderPages(folders: string[]): Plugin {
  const rewriteUrl: Connect.NextHandleFunction = (req, _res, next) => {
    const [, folder, query = ""] = /^\/(\w+)\/?(\?.*)?$/.exec(req.url!) ?? [];
    if (folders.includes(folder)) req.url = `/${folder}/index.html${query}`;
    next();
  };
  return {
    name: "folder-pages",
    configureServer: (server) => void server.middlewares.use(rewriteUrl),
    configurePreviewServer: (server) => void server.middlewares.use(rewriteUrl),
  };
}
