import type { DisplayMessage } from "#entities/chat/types";

export const isViewable = ({ type, fileInfo, deleted }: DisplayMessage): boolean =>
  (type === "image" || type === "video") && !!fileInfo && !deleted;
