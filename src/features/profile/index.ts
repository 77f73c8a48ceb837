/** Fields of a profile, for registration and for editing. */
export { default as AvatarInput } from "./AvatarInput.vue";
export { default as SiteLink } from "./SiteLink.vue";
export { NAME_LENGTH, validateProfileName } from "./profileName";
export { useAvatarUpload } from "./useAvatarUpload";
export { useNameCheck } from "./useNameCheck";
