/** One report, from the opening of the dialog until it lies in the tracker. */
import { computed, ref, shallowRef } from "vue";
import { useRouter } from "vue-router";
import { useAuthStore } from "#entities/auth/index";
import { useTranslator } from "#shared/i18n/index";
import { useBugReportDialog } from "#shared/lib/page/bugReportDialog";
import { isCanvasHidden } from "#shared/lib/media/hiddenCanvas";
import { addOwnReport } from "#entities/auth/ownReports";
import { gatherCallDiagnostics, type CallDiagnostics } from "#shared/native/callDiagnostics";
import { platformName } from "#shared/native/platform";
import { anonymous } from "./anonymous";
import { gatherEnvironment, type BugReportEnvironment } from "./environment";
import { askTracker } from "./issueTracker";
import { readPicture, uploadScreenshot, type ReportPicture } from "./pictures";
import { buildIssueBody, cutText, makeIssueTitle } from "./reportText";

const MAX_OWN_TITLE_LENGTH = 80;
/** Some servers answer with a whole page. */
const MAX_ERROR_LENGTH = 1000;
/** The tracker refuses longer ones. */
const LONGEST_BODY = 65_536;

export function useReport() {
  const auth = useAuthStore();
  const { t } = useTranslator();
  const { prefillContext, prefillError } = useBugReportDialog();
  const address = auth.address ?? "";

  const errorLine =
    prefillError.value && `\n${t("bugReport.errorLabel")}: ${cutText(anonymous(prefillError.value), MAX_ERROR_LENGTH)}`;
  const description = ref(prefillContext.value + errorLine);
  const pictures = ref<ReportPicture[]>([]);
  const problem = ref("");
  const state = ref<"writing" | "sending" | "sent">("writing");

  const facts = shallowRef<[BugReportEnvironment, CallDiagnostics]>();
  const route = String(useRouter().currentRoute.value.name ?? "");
  const gathering = Promise.all([
    gatherEnvironment({ matrixReady: auth.matrixReady, route }),
    gatherCallDiagnostics(),
  ]).then((found) => (facts.value = found));

  const words = computed(() => description.value.trim());
  const title = computed(() => makeIssueTitle(platformName, words.value));
  function bodyWith(shown: ReportPicture[]): string {
    if (!facts.value) return "";
    const [environment, calls] = facts.value;
    return buildIssueBody({ description: words.value, environment, pictures: shown, address, calls });
  }
  /** As it will be sent; the addresses of pictures are not known yet. */
  const preview = computed(() => {
    const shown = pictures.value.map((picture, i) => ({ url: `bug-screenshots/${i + 1}.jpg`, ...picture }));
    return `${title.value}\n\n${bodyWith(shown)}`;
  });

  async function attach(file: Blob): Promise<void> {
    problem.value = isCanvasHidden() ? t("profile.canvasHidden") : "";
    if (problem.value) return;
    try {
      pictures.value.push(await readPicture(file));
    } catch {
      problem.value = t("bugReport.notAnImage");
    }
  }

  async function create(): Promise<void> {
    for (const [i, picture] of pictures.value.entries()) if (!picture.url) await uploadScreenshot(picture, i);
    const shown = pictures.value.filter(({ url }) => url);
    const unsent = pictures.value.filter(({ url }) => !url);
    for (const picture of unsent) if (bodyWith([...shown, picture]).length <= LONGEST_BODY) shown.push(picture);
    const body = bodyWith(shown);
    const answer = await askTracker("POST", "issues", { title: title.value, body, labels: ["bug-report"] });
    if (!answer.ok) throw new Error(`Failed to create issue: ${answer.status}`);
    const { number, html_url: url } = await answer.json();
    console.info("[BugReport] created issue #", number, "url:", url);
    const isStillHere = auth.sessions.some((session) => session.address === address);
    const ownTitle = isStillHere ? `[${platformName}] ${cutText(words.value, MAX_OWN_TITLE_LENGTH)}` : "";
    if (typeof number === "number") addOwnReport(address, { number, title: ownTitle });
    const count = pictures.value.length - shown.length;
    if (count) problem.value = t("bugReport.imagesLeftOut", { count });
    else if (unsent.length) problem.value = `${t("bugReport.screenshotUploadFailed")} (${unsent[0].error})`;
  }

  /** Whether the report has arrived. */
  async function send(): Promise<boolean> {
    if (!words.value || state.value !== "writing") return false;
    state.value = "sending";
    problem.value = "";
    try {
      await gathering;
      await create();
      state.value = "sent";
      return true;
    } catch (error) {
      console.error("[BugReport] send failed:", error);
      problem.value = t("bugReport.error");
      state.value = "writing";
      return false;
    }
  }

  return { description, words, pictures, problem, state, preview, attach, send };
}
