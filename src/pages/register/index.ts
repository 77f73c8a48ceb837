import { claimSlot } from "#entities/auth/registration/index";
import RegisterPage from "./RegisterPage.vue";

/** Loads the stored registration of this tab before the form is mounted. */
export async function openRegisterPage() {
  await claimSlot();
  return RegisterPage;
}
