/**
 * Posts of the social network, as cards in channels and messages, and opened. The components are loaded with the first
 * post.
 */
import { defineAsyncComponent } from "vue";
import { lazyComponent } from "#shared/lib/loading/lazyComponent";
import PostSkeleton from "./PostSkeleton.vue";

export { focusablesChangedKey } from "./focusablesChanged";
export { postLink } from "./postLink";
export const PostCard = defineAsyncComponent({
  loader: () => import("./PostCard.vue"),
  loadingComponent: PostSkeleton,
  delay: 0,
});
export const PostPlayerModal = lazyComponent(() => import("./PostPlayerModal.vue"));
