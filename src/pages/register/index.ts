import { takePlace } from "#entities/auth/registration/index";
import RegisterPage from "./RegisterPage.vue";

/** The form shows what this tab has kept. */
export async function openRegisterPage() {
  await takePlace();
  return RegisterPage;
}
