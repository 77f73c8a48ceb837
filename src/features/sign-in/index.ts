/** Signing in with a private key or recovery phrase. */
export { default as AuthHeading } from "./AuthHeading.vue";
export { default as AuthLayout } from "./AuthLayout.vue";
export { default as LoginForm } from "./LoginForm.vue";
export { default as OtherWayIn } from "./OtherWayIn.vue";
export { default as PrivateKeyInput } from "./PrivateKeyInput.vue";
export { useSecretForm } from "./useSecretForm";
