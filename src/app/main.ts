import "#shared/lib/polyfills";
import "./style.css";
