/** Making a new account: the newcomer's form, and the way of the account to the chain. */
export { default as RegisterForm } from "./RegisterForm.vue";
export { default as RegistrationStepper } from "./RegistrationStepper.vue";
