/** The message of a post, rendered or as plain text. */
export { default as ArticleBody } from "./ArticleBody.vue";
export { articlePreviewText, articleText } from "./text";
