const languages = document.querySelectorAll("nav button");
const tabs = document.querySelectorAll("[data-tab]");
const press = (button, isPressed) => button.setAttribute("aria-pressed", isPressed);

function setLang(lang) {
  document.documentElement.lang = lang; // the style sheet hides the other one
  for (const button of languages) press(button, button.lang === lang);
}

/** In one language; the other keeps its own. */
function switchTab(name, lang) {
  const block = document.querySelector(`main[lang=${lang}]`);
  for (const tab of block.querySelectorAll("[data-tab]")) press(tab, tab.dataset.tab === name);
  for (const panel of block.querySelectorAll("ol")) panel.hidden = panel.id !== `panel-${name}-${lang}`;
}

for (const button of languages) button.addEventListener("click", () => setLang(button.lang));
for (const tab of tabs) tab.addEventListener("click", () => switchTab(tab.dataset.tab, tab.closest("main").lang));

const wanted = new URLSearchParams(location.search).get("lang") ?? navigator.language.slice(0, 2);
if (wanted !== "ru") setLang("en");
