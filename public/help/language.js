// The language that the link names, else the browser's; the style sheet hides the other one.
const wanted = new URLSearchParams(location.search).get("lang") ?? navigator.language;
document.documentElement.lang = wanted.startsWith("ru") ? "ru" : "en";
