/** Links as pages that were made for search engines write them. */
export const encodeSeoLinks = (link: string): string => link.replaceAll("=", ";equal;").replaceAll("?", ";ques;");
export const decodeSeoLinks = (link: string): string => link.replaceAll(";equal;", "=").replaceAll(";ques;", "?");
