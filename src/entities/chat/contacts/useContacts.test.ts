import { server, until } from "#entities/chat/matrix/testServer";
import { endAll, signIn } from "#entities/chat/store/testAccounts";
import { createPinia, setActivePinia } from "pinia";
import { afterAll, afterEach, expect, it, vi } from "vitest";
import { watch } from "vue";

const platformSearch = vi.hoisted(() => vi.fn());
vi.mock("#entities/platform/index", () => ({ loadPlatform: async () => ({ searchUsers: platformSearch }) }));

const { useUserStore } = await import("#entities/platform/profiles/index");
const { useChatStore } = await import("#entities/chat/store/index");
const { useContacts } = await import("./useContacts");

vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(endAll);
afterAll(() => server.close());

const knowByName = (address: string, name: string) =>
  useUserStore().setUser(address, { address, name, image: "", about: "", site: "", language: "" });

it("finds people, ignores late results of older searches, and opens a conversation", async () => {
  const [anna, ben, cara] = [await signIn(), await signIn(), await signIn()];
  setActivePinia(createPinia());
  await anna.run(async () => {
    const contacts = useContacts();
    const found = () => contacts.searchResults.value.map(({ name }) => name);
    const hit = (address: string, name: string) => ({ address, name, image: "" });
    useUserStore().setUser(ben.address, { ...hit(ben.address, "Ben"), about: "gardener", site: "", language: "" });

    let answerFirst!: (hits: unknown) => void;
    platformSearch.mockReturnValueOnce(new Promise((resolve) => (answerFirst = resolve)));
    platformSearch.mockResolvedValue([hit(ben.address, "Benjamin"), hit(anna.address, "Anna")]);
    const first = contacts.searchUsers("e");
    await contacts.searchUsers("ben");
    answerFirst([hit("PEva", "Eva")]);
    await first;
    expect([found(), contacts.isSearching.value]).toEqual([["Ben"], false]);
    expect(useUserStore().getUser(ben.address)?.about).toBe("gardener");

    const chat = useChatStore();
    chat.setActiveRoom("!other");
    const opened: (string | null)[] = [];
    watch(
      () => chat.activeRoomId,
      (id) => void opened.push(id),
      { flush: "sync" },
    );
    const added = await contacts.addByNickname("ben");
    expect(added.status).toBe("created");
    expect(opened).toEqual([null, chat.activeRoomId]); // in between, no other room was open to write in
    expect(chat.activeRoom).toMatchObject({ name: "Ben", isGroup: false });
    await until(() => ben.listed().length === 1);

    const roomId = chat.activeRoomId!;
    await ben.client.leaveRoom(roomId);
    await until(() => anna.client.getRoom(roomId)?.getMember(ben.userId)?.membership === "leave");
    const invite = vi.spyOn(anna.client, "invite");
    expect(await contacts.getOrCreateRoom(ben.address)).toBe(roomId);
    expect(invite).not.toHaveBeenCalled(); // the person who has left is invited again only when a message is sent

    const stopReturning = watch(
      () => chat.activeRoomId,
      (id) => id || chat.setActiveRoom(roomId),
      { flush: "sync" },
    );
    knowByName(cara.address, "Cara");
    const other = await contacts.getOrCreateRoom(cara.address);
    expect(other).not.toBeNull();
    expect(chat.activeRoomId).toBe(roomId); // the user has returned to this room in the meantime
    stopReturning();
    await Promise.all([ben, cara].map(({ address }) => contacts.getOrCreateRoom(address)));
    expect(chat.activeRoomId).toBe(other); // the last one that was requested

    platformSearch.mockRejectedValue(new Error("no network"));
    server.controls.fail("user_directory", 503, "M_UNKNOWN");
    await contacts.searchUsers("somebody");
    expect(contacts.searchError.value).toBe("search.serviceUnavailable");
  });
});

it("a new conversation is shown as one of two, although the sync has returned an incomplete room before", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  setActivePinia(createPinia());
  await anna.run(async () => {
    const chat = useChatStore();
    knowByName(ben.address, "Ben");
    const createRoom = anna.client.createRoom.bind(anna.client);
    vi.spyOn(anna.client, "createRoom").mockImplementationOnce(async (options) => {
      const made = await createRoom(options);
      await chat.addRoom({ id: made.room_id, name: "Empty room", isGroup: true, members: [] });
      return made;
    });
    await useContacts().getOrCreateRoom(ben.address);
    expect(chat.activeRoom).toMatchObject({ name: "Ben", isGroup: false });
  });
});

it("opens a conversation that was requested before the page was connected", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  setActivePinia(createPinia());
  await anna.run(async () => {
    knowByName(ben.address, "Ben");
    const spies = [vi.spyOn(anna.client, "getUserId"), vi.spyOn(anna.client, "getSyncState")];
    for (const spy of spies) spy.mockReturnValue(null);
    const opening = useContacts().getOrCreateRoom(ben.address);
    await new Promise((done) => setTimeout(done, 100));
    for (const spy of spies) spy.mockRestore();
    expect(await opening).toBe(useChatStore().activeRoomId);
    expect(await opening).toBeTruthy();
  });
});

it("opens a new conversation with a person while the former one is being deleted", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  setActivePinia(createPinia());
  await anna.run(async () => {
    const { getOrCreateRoom } = useContacts();
    knowByName(ben.address, "Ben");
    const former = (await getOrCreateRoom(ben.address))!;
    const leave = anna.client.leaveRoom.bind(anna.client);
    vi.spyOn(anna.client, "leaveRoom").mockImplementationOnce(async (roomId) => {
      await new Promise((done) => setTimeout(done, 200));
      await leave(roomId);
    });
    const chat = useChatStore();
    void chat.deleteChat(former);
    const roomId = await getOrCreateRoom(ben.address);
    expect([null, former]).not.toContain(roomId);
    await until(() => anna.client.getRoom(former)?.getMyMembership() !== "join");
    expect(chat.activeRoomId).toBe(roomId);
  });
});

it("accepts a new invitation to a conversation that is being deleted, although the sync is late", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  setActivePinia(createPinia());
  await anna.run(async () => {
    const { getOrCreateRoom } = useContacts();
    knowByName(ben.address, "Ben");
    const former = (await getOrCreateRoom(ben.address))!;
    await until(() => anna.membershipOf(former) === "join" && ben.membershipOf(former) === "invite");
    await ben.client.joinRoom(former);
    server.controls.delay("/joined_rooms", 1500, 2); // the client's check that she has left
    server.controls.delay("/forget", 1000);
    void useChatStore().deleteChat(former);
    const opening = getOrCreateRoom(ben.address);
    await until(() => ben.client.getRoom(former)?.getMember(anna.userId)?.membership === "leave");
    await ben.client.invite(former, anna.userId);
    expect(await opening).toBe(former);
    expect((await anna.client.client!.getJoinedRooms()).joined_rooms).toEqual([former]);
  });
});
