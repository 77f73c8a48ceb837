/** The store "user": names and pictures of people, by chain address. */
export { loadMissingProfiles } from "./loadMissingProfiles";
export { isEmptyProfile, PROFILE_TTL_MS, type UserProfile } from "./userProfile";
export { useUserStore, type UserStore } from "./userStore";
