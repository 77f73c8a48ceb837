// A link to the site becomes a route of the application, with the same question. The way back skips this page.
// Messengers take the end of a sentence for a part of the link.
location.replace(`../#/${document.currentScript.dataset.route}${location.search.replace(/[).,;:!?]+$/, "")}`);
