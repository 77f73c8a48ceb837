/** Deletes an account from the chain, and then its data on the video servers and in the chat. */
import { DeleteAccount } from "#entities/platform/records/smallRecords";
import type { Platform } from "../../../platform";

type Stage = "prepare" | "removeMC" | "removePeertube" | "removeMatrix";
export type Progress = (stage?: Stage) => void;

const SETTLE_DELAY_MS = 1000;

const warn = (error: unknown) => console.warn("[corvel] account deletion:", error);

async function checkBalance({ app, sdk }: Platform): Promise<void> {
  const state = await new Promise<object>((done) => sdk.ustate.me(done, true));
  const account = app.Actions.getCurrentAccount();
  if (!Object.keys(state).length || !account) throw "notprepared";
  if (!(await account.updateUnspents().catch(warn)) || !account.actualBalance().actual) throw "balance";
}

/** Throws if no node accepts the record. A pending one would be lost at the sign-out. */
async function removeFromChain({ app }: Platform, address: string): Promise<void> {
  const { Actions } = app;
  const action = await Actions.addActionAndSendIfCan(new DeleteAccount(), null, address, { rejectIfError: true });
  if (action.transaction) return;
  const reason = action.rejected ?? "cantsendnow";
  await Actions.cancelAction(address, action.id);
  throw reason;
}

async function removeVideos({ app }: Platform, id: string): Promise<void> {
  const { peertubeHandler: servers } = app;
  const hosts = ((await servers?.allServers?.()) ?? []).flat();
  await Promise.allSettled(hosts.map((host) => servers!.removeAccount!({ id }, { host })));
}

/** The chain comes first: if it refuses, nothing else must be deleted. */
export async function deleteAccount(platform: Platform, progress: Progress): Promise<void> {
  const { app, matrixchat, sdk } = platform;
  const address = app.user.address.value;
  try {
    progress("prepare");
    if (!address) throw "notprepared";
    await checkBalance(platform);
    progress("removeMC");
    await removeFromChain(platform, address);
    platform.deletedtest[address] = true;
    progress("removePeertube");
    await removeVideos(platform, address).catch(warn);
    progress("removeMatrix");
    if (app.user.address.value !== address) return; // another account has signed in, and the chat belongs to it
    await matrixchat.deactivateAccount().catch(warn);
    matrixchat.destroy();

    app.hsdk.clear.all("userState", address);
    await new Promise((done) => sdk.ustate.me(done, true));
    await new Promise((done) => sdk.user.get(done, true));
    await new Promise((done) => setTimeout(done, SETTLE_DELAY_MS));
  } finally {
    progress();
  }
}
