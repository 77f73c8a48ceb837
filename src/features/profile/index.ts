/** The fields of a profile, for whoever makes one and whoever changes it. */
export { default as AvatarInput } from "./AvatarInput.vue";
export { default as SiteLink } from "./SiteLink.vue";
export { NAME_LENGTH, validateProfileName } from "./profileName";
export { useAvatarUpload } from "./useAvatarUpload";
export { useNameCheck } from "./useNameCheck";
