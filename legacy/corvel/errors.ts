/** Messages and follow-up actions for the error codes of the queue, the nodes and the client itself. */
import { PROXIES_DISAGREE } from "#entities/platform/node/quorum";
import { dialog, globalpreloader, sitemessage } from "../toolkit/index";
import type { Platform } from "./platform";
import { STORAGE_FULL } from "./sdk/content/localshares/types";

interface Failure {
  code?: string | number;
  error?: { message?: string };
}

interface Entry {
  /** Shown by `errorHandler`. */
  message?(more?: string, failure?: Failure): string;
  /** Not shown, but returned to the caller of `errorHandler`. */
  text?(): string;
  /** Offers a way to solve the problem. */
  action?(key: string, mayAct?: boolean, more?: string): void;
  /** Not used here, but kept for older pages. */
  relay?: true;
}

/** The key of the translated text for each code. The codes of the queue are such keys themselves. */
const TEXTS = {
  privatekey: "e13229",
  node: "e13232",
  offline: "e13231",
  313: "lockedaccount",
  408: "error408",
  66: "e13257",
  65: "e13258",
  64: "e13259",
  62: "e13260",
  61: "e13248",
  60: "e13257_1",
  49: "saveSettingsLimit",
  48: "canSpendError",
  47: "err47",
  42: "e13233",
  41: "e13234",
  40: "e13235",
  39: "e13236",
  38: "e13237",
  37: "e13238",
  35: "e13239",
  34: "e13240",
  33: "e13241",
  32: "e13242",
  31: "e13243",
  30: "e13244",
  29: "e13245",
  28: "e28error",
  // the codes 27 to 13 have consecutive keys
  ...Object.fromEntries(Array.from({ length: 15 }, (_, i) => [27 - i, `e${13246 + i}`])),
  12: "unexperror12",
  11: "dataenteredincorrectly",
  10: "unexperror10",
  9: "SelfSubscribeError",
  8: "DoubleSubscribeError",
  7: "InvalideSubscribeError",
  6: "ChangeInfoLimitError",
  5: "SelfScoreError",
  4: "doubleLimitLight",
  2000: "e2000",
  "-1": "e2000",
  imageerror: "imageerror",
};

const QUEUE_CODES = `noinputs_wallet noinputs noinputs_on_address noinputs_wait noinputs_wait_comment totalAmountZero
  totalAmountSmaller_amount totalAmountSmaller_amount_wait totalAmountSmaller_amount_fee totalAmountSmaller_amount_fee_wait
  rejected rejectedFromNodes waitConfirmation completed alreadyCheckConfirmation alreadySent alreadySending waitUserStatus
  rejectedByTime resourses alreadyCheck checkFail collision actionId address noAddress`
  .split(/\s+/)
  .map((code) => `actions_${code}`);

const RELAYED = ["privatekey", "node", "offline", "41"];

/** Explains why the user can't pay for an action. */
function explainMoney(platform: Platform, mayAct?: boolean, more?: string): void {
  const { app, errors, errorHandler, sdk } = platform;
  const { balance, canSpend } = sdk.node.transactions.get;
  const address = app.user.address.value!;
  const show = (key: string) =>
    dialog({ html: app.localization.e(key), btn1text: app.localization.e("daccept"), class: "one" });
  balance(
    (coins, _balance, error) => {
      if (coins === null) return void errorHandler(error as Failure, mayAct, more);
      if (coins > 0)
        return canSpend([address], (may) => (may ? sitemessage(errors.network.message!()) : show("canSpendError")));
      if (app.user.validate) return;
      sdk.ustate.me((state) => {
        if (!Object.keys(state).length) return void sitemessage(errors.network.message!());
        sdk.users.checkFreeMoney(address, (may) => (may ? errors[1].action!("1") : show("noMoneyError")));
      });
    },
    address,
    true,
  );
}

function createErrors(platform: Platform): Record<string, Entry> {
  const e = (key: string, value?: unknown) => platform.app.localization.e(key, value);
  /** How many posts or ratings the user may publish in a day. */
  const allowance = (kind: "post" | "score") => {
    const state = platform.app.hsdk.userState.getmy();
    return (state?.[`${kind}_spent`] ?? 0) + (state?.[`${kind}_unspent`] ?? 0);
  };
  const untranslated = (inEnglish: string, inRussian: string) => ({
    message: () => (platform.app.localization.key === "ru" ? inRussian : inEnglish),
  });
  const plain = Object.entries({ ...TEXTS, ...Object.fromEntries(QUEUE_CODES.map((code) => [code, code])) });
  return {
    ...Object.fromEntries(
      plain.map(([code, key]): [string, Entry] => [
        code,
        { message: () => e(key), ...(RELAYED.includes(code) && { relay: true }) },
      ]),
    ),
    network: { message: (more) => e("e13230") + (more ? `: ${more}` : ""), relay: true },
    proxy: { message: () => `${e("e13231")} / 1`, relay: true },
    proxymain: { message: () => `${e("e13231")} / 2`, relay: true },
    "-26": { message: (_, failure) => e(failure?.error?.message || "Error code: -26"), relay: true },
    money: { action: (_key, mayAct, more) => explainMoney(platform, mayAct, more), relay: true },
    3: { message: () => e("scoreLimitLight", allowance("score")) },
    2: { text: () => e("postLimitLight", allowance("post")) },
    1: { text: () => e("checkScoreErrorLight"), action: () => globalpreloader(true), relay: true },
    htlclock: untranslated(
      "The newest block isn't certain at the moment. Nothing was paid. Please try again later.",
      "Последний блок сейчас точно не известен. Ничего не оплачено. Попробуйте позже.",
    ),
    [PROXIES_DISAGREE]: untranslated(
      "The servers differ about this, so nothing was changed. Please try again later.",
      "Серверы расходятся в этом, поэтому ничего не изменено. Попробуйте позже.",
    ),
    [STORAGE_FULL]: untranslated(
      "There is no room for more saved posts. Delete some of them first.",
      "Для новых сохранённых постов нет места. Сначала удалите некоторые из них.",
    ),
    tosmallamount: { message: () => "Too small amount" },
  };
}

export class ErrorHandlers {
  readonly errors: Record<string, Entry>;

  constructor(platform: Platform) {
    this.errors = createErrors(platform);
  }

  #find(key: string | number | Failure): [entry: Entry, code: string, failure?: Failure] {
    const failure = typeof key === "object" ? key : undefined;
    const code = String(failure ? failure.code : key);
    return [Object.hasOwn(this.errors, code) ? this.errors[code] : this.errors.network, code, failure];
  }

  /** Shows the message, and returns the text. With `mayAct`, it also runs the entry's action. */
  errorHandler = (key: string | number | Failure, mayAct?: boolean, more?: string): string | undefined => {
    const [entry, code, failure] = this.#find(key);
    if (entry.message) {
      const message = entry.message(more, failure);
      if (!message) return undefined;
      sitemessage(message);
    }
    if (mayAct) entry.action?.(code, mayAct, more);
    console.warn("[corvel]", code);
    return entry.text?.() ?? "";
  };

  /** Returns the message or the text without showing it. */
  errorHandlerSimple = (key: string | number | Failure, more?: string): string | undefined => {
    const [entry, , failure] = this.#find(key);
    return entry.message ? entry.message(more, failure) || undefined : (entry.text?.() ?? "");
  };
}
