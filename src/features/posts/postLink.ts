import { POST_LINK_HOSTS } from "#entities/chat/messages/index";

/** For messages: every client of the platform shows the post in its place. */
export const postLink = (txid: string): string => `merelin://post?s=${txid}`;

/** For browsers, which don't know the platform's own scheme. */
export const postPage = (txid: string): string => `https://${POST_LINK_HOSTS[0]}/post?s=${txid}`;
