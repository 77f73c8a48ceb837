import "#shared/lib/polyfills";
import "./style.css";
import { bootstrap } from "./bootstrap";
import { wireDeepLinkSources } from "./deepLinks";

/** Not awaited at the top level: the browser would show the page as loading until it has ended. */
async function start(): Promise<void> {
  const starting = bootstrap();
  wireDeepLinkSources();
  (await starting)?.mount("#app");
}

void start();
