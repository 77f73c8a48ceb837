import "#shared/lib/polyfills";
import "./style.css";
import { bootstrap } from "./bootstrap";
import { wireDeepLinkSources } from "./deepLinks";

const starting = bootstrap();
wireDeepLinkSources();
(await starting)?.mount("#app");
