/*
 * Tests the path of a broadcast from the chosen recipients to what the simulated server holds
 * afterwards in its chats and its outbox. Most tests let `BroadcastService` work out the
 * recipients, pass them to `sendBroadcast` and compare the result with the server's state in
 * `world`. Timers are fake, so a send is started first, then the time is advanced, and only then
 * is its promise awaited. Awaiting it at once could block the test, because nothing would move the
 * clock.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import type { Conversation } from '@common/wire/chats';
import type { Contact } from '@common/wire/contacts';
import { beforeEach, expect, it, vi } from 'vitest';
import { chatsOf } from '../../../../../server/src/chats/state';
import { signIn } from '../../../../../server/src/testing/device';
import type { SavedList } from '../chats.screens';
import { BroadcastService } from './broadcast.service';
import { ChatUtilsService } from './chat-utils.service';
import { ChatService } from './chat.service';
import { chatRecipient, personRecipient } from './recipients';
import { itemAttachments } from './sharing-item';
import { StoredConversationsService } from './stored-conversations.service';

beforeEach(() => vi.useFakeTimers());

async function open(name = 'Gwenllian Prys-Abercrombie') {
  const device = await signIn(name);
  vi.spyOn(TestBed.inject(LoaderService), 'withLoader').mockImplementation((work) => work());
  const labels = TestBed.inject(ContactLabelService);
  const broadcasts = TestBed.inject(BroadcastService);
  const chats = TestBed.inject(ChatService);
  device.enter('saltmarsh');
  // Gives the club's data eight seconds of fake time to arrive. The team is looked up afterwards,
  // because the label tree has to be loaded by then.
  await vi.advanceTimersByTimeAsync(8000);
  const team = labels.flattenLabelTree().find(({ name }) => name === 'Women’s 2nds');
  if (!team) throw new Error('There is no such team');
  return { ...device, broadcasts, chats, team };
}

it('finds no recipients if the club’s members can’t be loaded', async () => {
  const { broadcasts, team, trouble, toasts } = await open();
  // The refusal isn't lifted anywhere in this test, yet the next call succeeds. So a failed load
  // must not be remembered as an empty club.
  trouble('getMembers', { refuse: 'Not today' });
  expect(await broadcasts.findRecipients([team])).toBeUndefined();
  expect(toasts).toHaveBeenCalledWith('Not today');
  const reached = await broadcasts.findRecipients([team]);
  expect(reached?.peopleCount).toBeGreaterThan(5);
  // With `playersOnly` the other people of the team are left out, so the count has to be smaller
  // than the one before.
  const players = await broadcasts.findRecipients([team], true);
  expect(players?.peopleCount).toBeLessThan(reached?.peopleCount ?? 0);
});

it('also reaches members who have joined a team since the last message', async () => {
  const { broadcasts, team, world } = await open();
  const before = await broadcasts.findRecipients([team]);
  const { userAccountId } = world.addAccount({
    firstName: 'Sian',
    lastName: 'Webb',
    email: 'sian@mail.example',
  });
  world.assignToTeam(world.joinClub('saltmarsh', userAccountId), team.contactLabelId, 'Player');
  // The server changed without the device doing anything. After two minutes, the same device has
  // to find the new member without signing in again.
  await vi.advanceTimersByTimeAsync(120_000);
  const now = await broadcasts.findRecipients([team]);
  expect(before?.userAccountIds).not.toContain(userAccountId);
  expect(now?.userAccountIds).toContain(userAccountId);
});

it('knows whether a message goes to the whole club', async () => {
  const { broadcasts, team } = await open();
  const ofTeam = await broadcasts.findRecipients([team]);
  expect(broadcasts.reachesEverybody(ofTeam?.userAccountIds ?? [])).toBe(false);

  const members = TestBed.inject(AddressBookService).getViewAddressBook();
  // `reachesEverybody` also skips inactive members, so choosing the active ones is enough. The
  // sender is missing from the ids that `findRecipients` returns, and `reachesEverybody` adds them
  // again before it compares.
  const selectableMembers = members.filter(({ address }) => address.inactive === -1);
  const everybody = await broadcasts.findRecipients(
    selectableMembers.map((member) => personRecipient(member)),
  );
  expect(broadcasts.reachesEverybody(everybody?.userAccountIds ?? [])).toBe(true);
});

it('sends a test only to the sender', async () => {
  const { broadcasts, chats, world, userAccountId } = await open();
  // With one id and no chats, the message takes the path for individual members. The conversation
  // id therefore comes from the sent message and not from a chat.
  const sent = broadcasts.sendBroadcast(
    chats.newMessage('Does it look right?'),
    broadcasts.senderAsRecipient(),
    {},
  );
  await vi.advanceTimersByTimeAsync(3000);
  const { members, messages } = chatsOf(world).all.get((await sent).conversationId ?? 0) ?? {};
  expect(members?.map((member) => member.userAccountId)).toEqual([userAccountId]);
  expect(messages?.at(-1)?.message).toBe('Does it look right?');
});

it('sends each kind of document to people and chats, with one email for each person', async () => {
  const { broadcasts, chats, world, userAccountId } = await open('Maëlle Kowalczyk');
  const team = TestBed.inject(ContactLabelService)
    .flattenLabelTree()
    .find(({ name }) => name === 'Women’s 2nds');
  const chat = [...chatsOf(world).all.values()].find(({ record }) => record.title === 'Women’s 2nds');
  const { chat: known } = await chats.getConversation(chat?.record.conversationId ?? 0);
  if (!team || !known) throw new Error('There is no such team or chat');
  const socket = TestBed.inject(WebsocketService);
  const { docs } = await socket.request('getFolder', { sessionFolderId: 0 });
  // A subfolder that can't be opened falls back to the documents of the top folder. The repeated
  // entries do no harm, since only the first document of each kind is used below.
  const below = await Promise.all(
    docs.folders.map(({ sessionFolderId }) =>
      socket.request('getFolder', { sessionFolderId }).catch(() => ({ docs })),
    ),
  );
  const all = [docs, ...below.map((folder) => folder.docs)];
  const kinds = [all.flatMap(({ sessions }) => sessions)[0], all.flatMap(({ media }) => media)[0]];
  const files = kinds.flatMap((file) => itemAttachments(file));
  const message = { ...chats.newMessage('Please read'), preUploadedAttachments: files };

  // The team and its chat are chosen together, so the same people can be reached in two ways.
  // `sendBroadcast` emails a chat's members only if they aren't already among the individual
  // recipients.
  const reached = await broadcasts.findRecipients([team, chatRecipient(known, userAccountId)]);
  if (!reached) throw new Error('Nobody was reached');
  const sent = broadcasts.sendBroadcast(message, reached, { copyViaEmail: true });
  await vi.advanceTimersByTimeAsync(5000);
  await sent;
  const ids = files.map(({ contentId }) => contentId);
  expect(ids).toHaveLength(2);
  // `chat` is the server's own record, so this checks what arrived and not what the device shows.
  // For chats, the uploaded files are appended to the message's attachments, which keeps their
  // order.
  const last = chat?.messages.at(-1);
  expect(last?.message).toBe('Please read');
  expect(last?.attachments.map(({ contentId }) => contentId)).toEqual(ids);
  const letters = world.outbox.letters.filter(({ text }) => text.includes('Please read'));
  expect(letters.length).toBeGreaterThan(5);
  // The set of addresses is as large as the list of letters only if no address got two.
  expect(new Set(letters.map(({ to }) => to)).size).toBe(letters.length);
});

it('follows the selection in a table, with each member once, until the club changes', async () => {
  const { world, enter } = await open('Noor Haddad');
  const products = TestBed.inject(ClubProductsService);
  const ticked: number[][] = [];
  products
    .getSelectedUsers()
    .subscribe((members) => ticked.push(members.map((member) => member.userAccountId)));
  const [wren, noor] = ['Wren Ito', 'Noor Haddad'].map(
    (name) => world.personNamed(name) as unknown as Contact,
  );
  if (!wren || !noor) throw new Error('Somebody is missing');
  // Members may come wrapped in an object with a `contact` or, as in the next call, as they are.
  // The first member is given twice here but must be emitted once, in first place.
  products.setSelectedUsers([{ contact: wren }, { contact: noor }, { contact: wren }]);
  products.setSelectedUsers([noor]);
  enter('tern');
  // The first empty list arrives on subscribing, and the last one when the other club is entered.
  expect(ticked).toEqual([[], [wren.userAccountId, noor.userAccountId], [noor.userAccountId], []]);
});

it('reaches the members selected in a table, but not the sender', async () => {
  const { broadcasts, userAccountId } = await open();
  // The set turns 5, sender, 6, 5 into 5, sender, 6. Then the sender is removed, which leaves 5
  // and 6 and a count of 2.
  const { userAccountIds, peopleCount } = broadcasts.recipientsWithIds([5, userAccountId, 6, 5]);
  expect([userAccountIds, peopleCount]).toEqual([[5, 6], 2]);
});

it('notifies each member of a chosen chat individually', async () => {
  const { broadcasts, chats, world, userAccountId } = await open('Maëlle Kowalczyk');
  const chat = [...chatsOf(world).all.values()].find(({ record }) => record.title === 'Women’s 2nds');
  const { chat: known } = await chats.getConversation(chat?.record.conversationId ?? 0);
  const reached = known && (await broadcasts.findRecipients([chatRecipient(known, userAccountId)]));
  if (!reached) throw new Error('There is no such chat');
  const { userAccountIds } = broadcasts.withChatMembersAsRecipients(reached);
  // `peopleCount` includes everybody in the chat's `sendTo`, while the conversion drops the
  // sender. The two numbers agree only if the sender isn't in `sendTo`.
  expect(userAccountIds.length).toBe(reached.peopleCount);
  expect(userAccountIds.length).toBeGreaterThan(1);
});

it('fails if none of the chats accepts the message', async () => {
  const { broadcasts, chats, trouble, userAccountId } = await open('Maëlle Kowalczyk');
  const chat = TestBed.inject(StoredConversationsService).list.find(
    ({ conversationType }) => conversationType === 'Group',
  ) as Conversation;
  // Without individual recipients, a refusal by all chats means that nobody got the message, so
  // `sendBroadcast` throws. If there were any, it would show the refusal as a toast instead.
  const reached = { ...broadcasts.recipientsWithIds([]), chats: [chatRecipient(chat, userAccountId)] };
  trouble('sendMessage', { refuse: 'You are no longer in this conversation' });
  const sent = broadcasts.sendBroadcast(chats.newMessage('Bring oranges'), reached, {});
  // The expectation is attached before the time advances. Otherwise the promise could reject while
  // nothing handles it.
  await Promise.all([
    expect(sent).rejects.toMatchObject({ message: expect.stringContaining('recipients.refused') }),
    vi.advanceTimersByTimeAsync(3000),
  ]);
});

it('keeps a message to several chats on the device until each of them has it', async () => {
  const { broadcasts, chats, trouble, userAccountId } = await open('Maëlle Kowalczyk');
  const groups = TestBed.inject(StoredConversationsService)
    .list.filter(({ conversationType }) => conversationType === 'Group')
    .slice(0, 3);
  const reached = {
    ...broadcasts.recipientsWithIds([]),
    chats: groups.map((chat) => chatRecipient(chat, userAccountId)),
  };
  trouble('sendMessage', { drop: true });
  const request = vi.spyOn(TestBed.inject(WebsocketService), 'request');
  void broadcasts.sendBroadcast(chats.newMessage('Bring oranges'), reached, {});
  await vi.advanceTimersByTimeAsync(1000);
  // None of the messages gets through, yet all three must have been requested. If each chat waited
  // for the one before it, there would be a single request.
  expect(request.mock.calls.filter(([method]) => method === 'sendMessage')).toHaveLength(3);
});

it('sends to the current members of a saved list’s team, and to the people added to the list', async () => {
  const { broadcasts, chats, team, user, world } = await open();
  const book = TestBed.inject(AddressBookService);
  const noor = book.getContactSync(world.personNamed('Noor Haddad').userAccountId)!;
  // The team ends up in `linkedTeamIds` and the added person in `chosenIds`. Both are sent along
  // with the list's name, so the list can later be rebuilt from them.
  const reached = (await broadcasts.findRecipients([team, personRecipient(noor)]))!;
  const sent = broadcasts.sendBroadcast(chats.newMessage('Kit is here'), reached, { listName: 'Kit' });
  await vi.advanceTimersByTimeAsync(3000);
  const { record } = chatsOf(world).all.get((await sent).conversationId ?? 0)!;
  // The modal is replaced so that nobody has to close it, and its arguments show which list was
  // handed over.
  const modal = vi.spyOn(TestBed.inject(ModalService), 'open').mockResolvedValue(undefined);
  const wish = TestBed.inject(ChatUtilsService).writeToSavedList(user.value, record as Conversation);
  await vi.advanceTimersByTimeAsync(3000);
  await wish;
  const { savedList } = modal.mock.lastCall?.[1] as { savedList: SavedList };
  // Teams are reduced to their label id and people to their account id. The team's members must
  // not appear one by one, since the list would then keep its old members when the team changes.
  const ids = [savedList.teams, savedList.members].map((all) =>
    all.map((one) => ('contactLabelId' in one ? one.contactLabelId : (one as Contact).userAccountId)),
  );
  expect(ids).toEqual([[team.contactLabelId], [noor.userAccountId]]);
});
