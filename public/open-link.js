// A link to the site becomes a route of the application, with the same question. The way back skips this page.
location.replace(`../#/${document.currentScript.dataset.route}${location.search}`);
