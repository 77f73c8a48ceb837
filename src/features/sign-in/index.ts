/** Coming in with a key or a recovery phrase: the form, and the dialog that adds a further account. */
export { default as AddAccountDialog } from "./AddAccountDialog.vue";
export { default as AuthLayout } from "./AuthLayout.vue";
export { default as LoginForm } from "./LoginForm.vue";
export { default as PrivateKeyInput } from "./PrivateKeyInput.vue";
