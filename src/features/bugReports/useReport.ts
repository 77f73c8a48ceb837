/** The state of a report in the dialog, from collecting the device's data to sending. */
import { computed, ref, shallowRef } from "vue";
import { useRouter } from "vue-router";
import { useAuthStore } from "#entities/auth/index";
import { useTranslator } from "#shared/i18n/index";
import { useBugReportDialog } from "#shared/lib/page/bugReportDialog";
import { isCanvasProtected } from "#shared/lib/media/canvasProtection";
import { addOwnReport } from "#entities/auth/ownReports";
import { gatherCallDiagnostics, type CallDiagnostics } from "#shared/native/callDiagnostics";
import { platformName } from "#shared/native/platform";
import { anonymize } from "./anonymize";
import { gatherEnvironment, type BugReportEnvironment } from "./environment";
import { requestTracker } from "./issueTracker";
import { readPicture, uploadScreenshot, type ReportPicture } from "./pictures";
import { buildIssueBody, cutText, makeIssueTitle } from "./reportText";

const MAX_OWN_TITLE_LENGTH = 80;
/** Error messages may contain a whole HTML page. */
const MAX_ERROR_LENGTH = 1000;
/** Limit of the tracker. */
const MAX_BODY_LENGTH = 65_536;

export function useReport() {
  const auth = useAuthStore();
  const { t } = useTranslator();
  const { prefillContext, prefillError } = useBugReportDialog();
  const address = auth.address ?? "";

  const errorLine =
    prefillError.value && `\n${t("bugReport.errorLabel")}: ${cutText(anonymize(prefillError.value), MAX_ERROR_LENGTH)}`;
  const description = ref(prefillContext.value + errorLine);
  const pictures = ref<ReportPicture[]>([]);
  const problem = ref("");
  const state = ref<"writing" | "sending" | "sent">("writing");

  const facts = shallowRef<[BugReportEnvironment, CallDiagnostics]>();
  const route = String(useRouter().currentRoute.value.name ?? "");
  const loadingFacts = Promise.all([
    gatherEnvironment({ matrixReady: auth.matrixReady, route }),
    gatherCallDiagnostics(),
  ]).then((found) => (facts.value = found));

  const trimmedDescription = computed(() => description.value.trim());
  const title = computed(() => makeIssueTitle(platformName, trimmedDescription.value));
  function buildBody(shown: ReportPicture[]): string {
    if (!facts.value) return "";
    const [environment, calls] = facts.value;
    return buildIssueBody({ description: trimmedDescription.value, environment, pictures: shown, address, calls });
  }
  /** The text that will be sent, with placeholders for the URLs of pictures. */
  const preview = computed(() => {
    const shown = pictures.value.map((picture, i) => ({ url: `bug-screenshots/${i + 1}.jpg`, ...picture }));
    return `${title.value}\n\n${buildBody(shown)}`;
  });

  async function attach(file: Blob): Promise<void> {
    problem.value = isCanvasProtected() ? t("profile.canvasHidden") : "";
    if (problem.value) return;
    try {
      pictures.value.push(await readPicture(file));
    } catch {
      problem.value = t("bugReport.notAnImage");
    }
  }

  /** The uploaded pictures, and those of the others whose data fits into the text of the report. */
  function selectPictures(): ReportPicture[] {
    const selected = pictures.value.filter(({ url }) => url);
    for (const picture of pictures.value) {
      if (!picture.url && buildBody([...selected, picture]).length <= MAX_BODY_LENGTH) selected.push(picture);
    }
    return selected;
  }

  async function create(): Promise<void> {
    for (const [i, picture] of pictures.value.entries()) if (!picture.url) await uploadScreenshot(picture, i);
    const sentPictures = selectPictures();
    const body = buildBody(sentPictures);
    const response = await requestTracker("POST", "issues", { title: title.value, body, labels: ["bug-report"] });
    if (!response.ok) throw new Error(`Failed to create issue: ${response.status}`);
    const { number, html_url: url } = await response.json();
    console.info("[BugReport] created issue #", number, "url:", url);
    const isSignedIn = auth.sessions.some((session) => session.address === address);
    const ownTitle = isSignedIn ? `[${platformName}] ${cutText(trimmedDescription.value, MAX_OWN_TITLE_LENGTH)}` : "";
    if (typeof number === "number") addOwnReport(address, { number, title: ownTitle });
    const count = pictures.value.length - sentPictures.length;
    const failedUpload = pictures.value.find(({ url }) => !url);
    if (count) problem.value = t("bugReport.imagesLeftOut", { count });
    else if (failedUpload) problem.value = `${t("bugReport.screenshotUploadFailed")} (${failedUpload.error})`;
  }

  /** Returns whether the report was created. */
  async function send(): Promise<boolean> {
    if (!trimmedDescription.value || state.value !== "writing") return false;
    state.value = "sending";
    problem.value = "";
    try {
      await loadingFacts;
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

  return { description, trimmedDescription, pictures, problem, state, preview, attach, send };
}
