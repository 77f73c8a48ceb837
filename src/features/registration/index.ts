/** Registration: the form for a new account, and the progress of its transaction. */
export { default as RegisterForm } from "./RegisterForm.vue";
export { default as RegistrationStepper } from "./RegistrationStepper.vue";
