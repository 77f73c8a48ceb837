import { newCredentials, server, until } from "#entities/chat/matrix/testServer";
import { MatrixEvent } from "matrix-js-sdk";
import { afterAll, expect, it } from "vitest";
import { TestRoom } from "./testParties";

const { MatrixClientService } = await import("#entities/chat/matrix/clientService");

const services: InstanceType<typeof MatrixClientService>[] = [];
afterAll(async () => {
  for (const service of services) service.destroy();
  await server.close();
});

it("encrypts for a group on a home server, where plain members can publish keys, too", async () => {
  const people = new TestRoom(false); // provides the profiles; the room is on the server
  const received: string[][] = [];
  const parties = await Promise.all(
    [newCredentials(), newCredentials(), newCredentials()].map(async (credentials, i) => {
      const service = new MatrixClientService();
      services.push(service);
      service.setCredentials(credentials);
      received[i] = [];
      const onTimeline = async (event: MatrixEvent, roomId: string) => {
        if (event.getContent().msgtype !== "m.encrypted") return;
        const room = await hcrypto.addRoom({ roomId });
        received[i].push((await room.decryptEvent(event.event)).body);
      };
      const { hcrypto } = await people.join(credentials.username, { service });
      service.setHandlers({ onTimeline });
      await service.init();
      await until(() => service.isChatsReady());
      return { service, hcrypto, userId: service.getUserId()! };
    }),
  );

  const [creator, ...others] = parties;
  const { room_id: roomId } = await creator.service.createRoom({
    invite: others.map(({ userId }) => userId),
    power_level_content_override: { events: { "m.room.encryption": 0 } },
  });
  for (const { service } of others) await service.joinRoom(roomId);
  for (const { service } of parties) await until(() => service.getRoom(roomId)?.getJoinedMemberCount() === 3);

  for (const [i, { service, hcrypto }] of parties.entries()) {
    const room = await hcrypto.addRoom({ roomId });
    expect(room.canBeEncrypt()).toBe(true);
    for (const text of [`${i} first`, `${i} second`])
      await service.sendEncryptedText(roomId, await room.encryptEvent(text));
  }
  const texts = parties.flatMap((_, i) => [`${i} first`, `${i} second`]);
  await until(() => received.every((list) => list.length === texts.length));
  expect(received.map((list) => list.toSorted())).toEqual([texts, texts, texts]);
});
