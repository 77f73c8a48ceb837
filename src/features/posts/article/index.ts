/** What the author of a post wrote: as a page, and as plain text. */
export { default as ArticleBody } from "./ArticleBody.vue";
export { articlePreviewText, articleText } from "./text";
