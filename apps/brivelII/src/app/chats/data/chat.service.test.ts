/*
 * Runs the chat services of the app against a server that lives in the same process, held by a
 * `World`, and checks what a person would see. `open` signs in on a simulated device, enters the
 * club `saltmarsh` and lets fake time pass until the list is filled. A test then changes the world
 * directly, pushes events, spoils requests or cuts the connection, advances the clock, and
 * compares the device with the server's records. Passing the same `world` to `open` adds a device
 * to the same server, and passing `store` as well makes it start from data that an earlier device
 * saved.
 */
import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { StoreCollection } from '@app/session/data/store/schema';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { isArchivedConversation, isDeletedMessage, isInConversation } from '@common/conversations';
import { DAY_MS, MINUTE_MS } from '@common/time';
import type { Conversation, ConversationMessage, PollAnswer, PollQuestion } from '@common/wire/chats';
import type { Contact } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';
import { beforeEach, expect, it, vi } from 'vitest';
import type { Chat } from '../../../../../server/src/chats/chat-records';
import { chatsOf } from '../../../../../server/src/chats/state';
import { Dice } from '../../../../../server/src/demo/tools';
import { RequestDispatcher } from '../../../../../server/src/request-dispatcher';
import { signIn } from '../../../../../server/src/testing/device';
import { completeRequest } from '../../../../../server/src/testing/whole';
import { World } from '../../../../../server/src/world';
import { ChatDisplayService } from './chat-display.service';
import { ChatDraftsService } from './chat-drafts.service';
import { hasOnlyOwnBroadcasts } from './chat-list';
import { ChatService } from './chat.service';
import { MessageSearchService } from './message-search.service';
import { MessageSendingService } from './message-sending.service';
import { MessageSyncService } from './message-sync.service';
import { NewPollService } from './new-poll.service';
import { PollsService } from './polls.service';
import { StoredConversationsService } from './stored-conversations.service';

// Time moves only when a test advances it, and `Date.now()` moves along with it. Calls that need a
// timer or a delayed answer are therefore started with `void`, and the clock is advanced
// afterwards. Awaiting them directly would wait for a timer that nobody fires.
beforeEach(() => vi.useFakeTimers());

/** Signs somebody in and waits until the chats are loaded. */
async function open(name: string, options: Parameters<typeof signIn>[1] = {}) {
  // The options carry the `world` and the `store`. Without a `world`, the test uses the one that
  // comes back with the device.
  const device = await signIn(name, options);
  const chats = TestBed.inject(ChatService);
  // Each emission replaces this array, and a list that isn't known yet counts as empty.
  let list: Conversation[] = [];
  chats.getViewConversations().subscribe((shown) => (list = shown ?? []));
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(8000);
  return {
    ...device,
    chats,
    // This is a function because `list` is reassigned on each emission. A test that destructured
    // the array itself would keep looking at the state from the moment `open` returned.
    list: () => list,
    drafts: TestBed.inject(ChatDraftsService),
    messageSync: TestBed.inject(MessageSyncService),
    sending: TestBed.inject(MessageSendingService),
  };
}

// The chat has three members: the coach, the child and the mother who signs in. Only the child is
// marked as `primaryUser`, which makes it a chat about Sami. The title is then the child's first
// name followed by the coach, and the contact behind the picture is the child, not the mother
// herself.
it('tells a parent’s own chat from the one about their child', async () => {
  const world = new World();
  const [noor, sami, wren] = ['Noor Haddad', 'Sami Haddad', 'Wren Ito'].map((name) =>
    world.personNamed(name),
  );
  // The signed-in mother comes last here, so neither the title nor the picture can come out right
  // just by taking the members in the order of the names above.
  const people = [wren!, sami!, noor!].map(({ userAccountId }) => userAccountId);
  const chat = chatsOf(world).startChat('saltmarsh', people, { conversationType: 'Standard' });
  // This sets the mark to true for Sami and to false for the other two, so exactly one member is
  // the primary one.
  for (const member of chat.members) {
    member.primaryUser = member.userAccountId === sami!.userAccountId;
  }
  chatsOf(world).addMessage(chat, { userAccountId: wren!.userAccountId, message: 'Ahoy' });
  const { list } = await open('Noor Haddad', { world });
  const shown = list().find(({ title }) => title === 'Sami · Wren Ito');
  expect(shown?.noImageContact?.userAccountId).toBe(sami!.userAccountId);
});

// The mother isn't among the ids passed to `startChat`, yet the chat is expected in her list. The
// coach leaves only after her device has loaded the chat, so this covers a change to a chat
// already on display. The chat is looked up by its id, as the title is what is being tested.
it('still names a child’s chat after the coach when the coach has left the club', async () => {
  const world = new World();
  const chats = chatsOf(world);
  const [wren, sami] = ['Wren Ito', 'Sami Haddad'].map((name) => world.personNamed(name).userAccountId);
  const chat = chats.startChat('saltmarsh', [wren!, sami!], { conversationType: 'Standard' });
  // The members follow the order of the ids passed to `startChat`, so index 1 is Sami.
  chat.members[1]!.primaryUser = true;
  chats.addMessage(chat, { userAccountId: wren!, message: 'Ahoy' });
  const mother = await open('Noor Haddad', { world });
  const title = () =>
    mother.list().find(({ conversationId }) => conversationId === chat.record.conversationId)?.title;
  world.leaveClub('saltmarsh', wren!);
  await vi.advanceTimersByTimeAsync(1000);
  expect(title()).toBe('Sami · Wren Ito');
});

// Unlike in the test before, the third person leaves before the mother signs in, so her device
// loads the chat in that state. The expected title is the child's full name alone, not the form
// "Sami · Wren Ito" for a chat that a parent follows.
it('names a mother’s chat with her child after the child, also when a parent who read along has left the club', async () => {
  const world = new World();
  const chats = chatsOf(world);
  const [noor, sami, former] = ['Noor Haddad', 'Sami Haddad', 'Wren Ito'].map(
    (name) => world.personNamed(name).userAccountId,
  );
  const chat = chats.startChat('saltmarsh', [noor!, sami!, former!], { conversationType: 'Standard' });
  chat.members[1]!.primaryUser = true;
  world.leaveClub('saltmarsh', former!);
  const mother = await open('Noor Haddad', { world });
  const shown = mother.list().find(({ conversationId }) => conversationId === chat.record.conversationId);
  expect(shown?.title).toBe('Sami Haddad');
});

// The mother and the child are both members of the existing chat, so a search that only looked for
// a chat containing both would wrongly return it. The `primaryUser` mark is what sets that chat
// apart from one between the two of them.
it('opens a separate chat when a parent writes to their child, and not the child’s chat with the coach', async () => {
  const world = new World();
  const [noor, sami, wren] = ['Noor Haddad', 'Sami Haddad', 'Wren Ito'].map((name) =>
    world.personNamed(name),
  );
  const people = [wren!, sami!, noor!].map(({ userAccountId }) => userAccountId);
  const aboutSami = chatsOf(world).startChat('saltmarsh', people, { conversationType: 'Standard' });
  for (const member of aboutSami.members) {
    member.primaryUser = member.userAccountId === sami!.userAccountId;
  }
  const { chats } = await open('Noor Haddad', { world });
  const found = vi.fn();
  void chats.findOrCreateChatWith(sami!.userAccountId).then(found);
  await vi.advanceTimersByTimeAsync(2000);
  // This check must come first. If the promise hadn't resolved, the id below would be undefined,
  // and `not.toBe` would pass without proving anything.
  expect(found).toHaveBeenCalled();
  expect(found.mock.calls[0]?.[0]?.conversationId).not.toBe(aboutSami.record.conversationId);
});

// Runs once with the coach leaving and once with the child. In both runs the person who left is
// also the one who signs in and looks for the other.
it.each(['Oluwaseun Adébáyò-Fairweather', 'Sami Haddad'])(
  'continues the chat between a coach and a child after %s has left the club and come back',
  async (name) => {
    const world = new World();
    const chats = chatsOf(world);
    const [coach, sami] = ['Oluwaseun Adébáyò-Fairweather', 'Sami Haddad'].map(
      (person) => world.personNamed(person).userAccountId,
    );
    const chat = chats.startChat('saltmarsh', [coach!, sami!], { conversationType: 'Standard' });
    chat.members[1]!.primaryUser = true;
    const { userAccountId } = world.personNamed(name);
    // The copy is taken before the person leaves and handed back on joining, so they return with
    // the same membership details.
    const formerMember = { ...world.membership('saltmarsh', userAccountId) };
    world.leaveClub('saltmarsh', userAccountId);
    world.joinClub('saltmarsh', userAccountId, formerMember);

    const device = await open(name, { world });
    // The partner is the other of the two: Sami when the coach signs in, and the coach when Sami
    // does.
    const partnerId = userAccountId === coach ? sami! : coach!;
    const found = vi.fn();
    void device.chats.findOrCreateChatWith(partnerId).then(found);
    await vi.advanceTimersByTimeAsync(2000);
    const opened = found.mock.calls[0]?.[0] as Conversation;
    expect(opened.conversationId).toBe(chat.record.conversationId);
    // Finding the old chat isn't enough. The person's own entry in it must also count as being in
    // the conversation again, because they had left in between.
    expect(isInConversation(opened.userConversationData!)).toBe(true);
  },
);

// This repeats the steps of `open` by hand, since `open` enters `saltmarsh` and the support staff
// work in the club `support`. Only the first word of each title is compared, but the order of the
// chats counts too.
it('names a chat with the support after the person who asks, for support staff', async () => {
  const device = await signIn('Brivel Support');
  const chats = TestBed.inject(ChatService);
  let list: Conversation[] = [];
  chats.getViewConversations().subscribe((shown) => (list = shown ?? []));
  device.enter('support');
  await vi.advanceTimersByTimeAsync(12_000);
  expect(list.map(({ title }) => title.split(' ')[0])).toEqual(['Noor', 'Wren', 'Oluwaseun']);
});

it('shows the chats of the current club and with the support, with the right titles', async () => {
  const { list, chats } = await open('Noor Haddad');
  expect(list().map(({ title }) => title)).toContain('Women’s 2nds');
  expect(list().map(({ title }) => title)).toContain('Bo Li');
  expect(list().map(({ title }) => title)).toContain('Brivel Support');
  // Other tests rely on this number: a refused chat must leave the list at 12, and a successfully
  // created one makes it 13.
  expect(list()).toHaveLength(12);
  expect(chats.unreadTotal.value).toBeGreaterThan(0);
});

// The first device writes three messages without a connection and is then given up. The second one
// gets the same world and the same store, so the messages can reach the server only through what
// was saved on the device.
it('sends messages written offline once and in the right order, even after a restart', async () => {
  const first = await open('Noor Haddad');
  const { world, store, chats } = first;
  const chat = first.list().find(({ title }) => title === 'Bo Li') as Conversation;
  const { conversationId } = chat;
  first.setOnline(false);
  for (const text of ['One', 'Two', 'Three']) {
    // The chat is fetched again for every message, because the previous send has changed it.
    // Sending isn't awaited, as no answer can come while the device is offline.
    const held = await known(chats, conversationId);
    void chats.sendMessageMkII(chats.newMessage(text, held), held);
    await vi.advanceTimersByTimeAsync(100);
  }
  expect((await known(chats, conversationId)).messages.slice(-3).map(({ message }) => message)).toEqual([
    'One',
    'Two',
    'Three',
  ]);

  const second = await open('Noor Haddad', { world, store });
  const arrived = () => chatsOf(world).all.get(conversationId)?.messages.slice(-3);
  expect(arrived()?.map(({ message }) => message)).toEqual(['One', 'Two', 'Three']);
  const { messages } = await known(second.chats, conversationId);
  // The server's records are the reference here: ids, authors and deletion state must agree, not
  // only the texts.
  expect(messages.slice(-3).map(asLine)).toEqual(arrived()?.map(asLine));
  // Nothing may be left waiting after the messages have arrived, or a later start would still find
  // them as unsent.
  expect(await store.getCollectionData(StoreCollection.UNSENT_MESSAGES)).toEqual([]);
});

// One device loads the messages and stores them, and a second one starts from that store and
// searches without opening the chat. The 120 filler messages push the interesting ones far back,
// so they aren't among the last few of the chat.
it('finds messages in chats that haven’t been opened since the start, but no deleted ones', async () => {
  const world = new World();
  const chat = chatsOf(world).all.get(1)!;
  const { conversationId } = chat.record;
  const { userAccountId } = world.personNamed('Noor Haddad');
  const said = ['The oars are in the shed', 'The oars are in the boat', 'Thanks'];
  const [shed] = said.map((message) => chatsOf(world).addMessage(chat, { userAccountId, message }));
  for (let count = 0; count < 120; count++) {
    chatsOf(world).addMessage(chat, { userAccountId, message: 'Ahoy' });
  }
  // Only the deletion marks are set, and the text stays in the record. The last check expects this
  // text on the device too, so the empty search result must come from the deletion mark and not
  // from a missing text.
  Object.assign(shed!, { deleted: Date.now(), deletorId: userAccountId });
  const { store, chats, messageSync } = await open('Noor Haddad', { world });
  // Loads the newest messages first and then goes back in three batches, until the three texts
  // from before the fillers have reached the store.
  await messageSync.loadMissedMessages(conversationId);
  for (let batch = 0; batch < 3; batch++) {
    await chats.wsPreviousMessages(conversationId);
  }

  const later = await open('Noor Haddad', { world, store });
  const where = async (text: string) => [
    ...(await TestBed.inject(MessageSearchService).findChatsWithText(
      later.list(),
      text,
      new AbortController().signal,
    )),
  ];
  // The different case and the partial sentence show that the search ignores case and matches
  // inside a text.
  expect(await where('OARS are in the boat')).toEqual([conversationId]);
  expect(await where('in the shed')).toEqual([]);
  const newest = (await later.chats.withNewestMessages(later.list(), 2000)).flatMap(
    ({ messages }) => messages,
  );
  expect(newest.map(({ message }) => message)).toEqual(expect.arrayContaining(said));
});

// The coach's broadcasts go to the server directly through the dispatcher, as if sent elsewhere,
// and the devices have to sort them out while loading. `hasOnlyOwnBroadcasts` decides which chats
// are left out of the compared titles.
it('after a restart, doesn’t list a separate chat for each recipient of a broadcast', async () => {
  const world = new World();
  const coach = 'Maëlle Kowalczyk';
  const ids = ['Wren Ito', 'Jó Baptista', 'Bo Li'].map((name) => world.personNamed(name).userAccountId);
  const send = (message: string, userAccountIds: number[]) => {
    const sent = { message, userAccountIds, sentLocal: world.nextId('test'), attachments: [] };
    const request = { ...sent, broadcast: true, conversationHash: 'broadcast', quotedMessageId: -1 };
    const asked = {
      ...completeRequest('sendMessageMkII', request),
      method: 'sendMessageMkII',
      club: 'saltmarsh',
    };
    return new RequestDispatcher(world).answer(asked, { userId: world.personNamed(coach).userAccountId });
  };
  // `slice(2)` leaves only the third id, so the first broadcast goes to Bo Li alone. It is sent
  // before the first device loads, and the two later ones go to all three people.
  await send('Can you play on Sunday?', ids.slice(2));
  const { store } = await open(coach, { world });
  for (const news of ['Training is at 7', 'Bring a torch']) {
    await send(news, ids);
  }
  const titles = async (device: Parameters<typeof open>[1]) => {
    const { list } = await open(coach, { world, ...device });
    return list().flatMap((chat) => (hasOnlyOwnBroadcasts(chat) ? [] : chat.title));
  };
  // The first start with this store only catches up with the new broadcasts, and its result isn't
  // needed. The loop then checks the start after that, which already finds them in the store, and
  // finally a device with no stored data.
  await titles({ store });
  for (const device of [{ store }, {}]) {
    const shown = await titles(device);
    // Bo Li received the broadcasts as well but must remain, because his chat holds more than
    // those. Wren Ito's must not appear.
    expect(shown).toEqual(expect.arrayContaining(['Women’s 2nds', 'Bo Li']));
    expect(shown).not.toContain('Wren Ito');
  }
});

// The answer is changed in the server's records without a push, so the device can't know about it
// yet. The event for a request completed in the background then has to make the app get the new
// state.
it('shows an answer to a poll that waited on the device while the app was closed', async () => {
  const { world, list, userAccountId } = await open('Noor Haddad');
  const asked = () => {
    const chat = list().find(({ title }) => title === 'Tour committee');
    return chat?.messages.find(({ poll }) => poll)?.poll;
  };
  const { pollQuestionId, pollAnswerOptions } = asked()!;
  const { pollAnswerOptionId } = pollAnswerOptions.at(-1)!;
  const polls = chatsOf(world).polls;
  const poll = polls.get(pollQuestionId)!;
  // This swaps the option in the person's existing answer and leaves the others alone. It adds no
  // answer, so the test depends on Noor having answered this poll already.
  const moved = (answer: PollAnswer) =>
    answer.userAccountId === userAccountId ? { ...answer, pollAnswerOptionId } : answer;
  // The fresh `edited` time marks this version as newer than the one the device holds.
  polls.set(pollQuestionId, { ...poll, edited: Date.now(), pollAnswers: poll.pollAnswers.map(moved) });
  const { completedInBackground } = TestBed.inject(WebsocketService);
  const metadata = { uuid: 'late' };
  // The event names only the poll and not the chosen option, so the app can't show the answer from
  // the event alone.
  completedInBackground.next({
    method: 'answerPoll',
    club: 'saltmarsh',
    metadata,
    pollAnswer: { pollQuestionId },
  });
  await vi.advanceTimersByTimeAsync(1000);
  const own = asked()?.pollAnswers.find((answer) => answer.userAccountId === userAccountId);
  expect(own?.pollAnswerOptionId).toBe(pollAnswerOptionId);
});

// `trouble` spoils one request per call, so the refusal hits the first attempt and the second one
// goes through without any cleaning up.
it('shows a refused message as failed, and can send it again', async () => {
  const { chats, list, trouble, sending } = await open('Noor Haddad');
  const chat = list().find(({ title }) => title === 'Bo Li') as Conversation;
  trouble('sendMessageMkII', { refuse: 'Not today' });
  await chats.sendMessageMkII(chats.newMessage('Hello', chat), chat);
  const last = async () => (await known(chats, chat.conversationId)).messages.at(-1) as ConversationMessage;
  // The id 0 marks a message that the server hasn't accepted. It becomes a positive id once
  // sending succeeds.
  expect(await last()).toMatchObject({ message: 'Hello', conversationMessageId: 0, sendFailed: true });
  await sending.resendMessage(await last());
  expect((await last()).conversationMessageId).toBeGreaterThan(0);
  expect((await last()).sendFailed).toBeFalsy();
});

// The message is written offline, and the membership ends before the connection returns, so it can
// no longer be delivered. The notice is expected when she enters another club, not at the moment
// of reconnecting.
it('tells people who were removed from the club that their message wasn’t sent', async () => {
  const { chats, list, world, userAccountId, setOnline, toasts, enter } = await open('Maëlle Kowalczyk');
  const chat = list().find(({ title }) => title === 'Women’s 2nds') as Conversation;
  setOnline(false);
  void chats.sendMessageMkII(chats.newMessage('Training is at eight', chat), chat);
  await vi.advanceTimersByTimeAsync(1000);
  world.leaveClub('saltmarsh', userAccountId);
  // Forgets earlier toasts, so that the checks below see only what happens after the connection is
  // back.
  toasts.mockClear();
  setOnline(true);
  await vi.advanceTimersByTimeAsync(1000);
  expect(toasts).not.toHaveBeenCalled();
  enter('tern');
  await vi.advanceTimersByTimeAsync(1000);
  // Comparing the whole list of calls also proves that the notice appears once and not again for
  // each attempt.
  expect(toasts.mock.calls).toEqual([['chatView.unsentOutside']]);
});

// The number is how many answers get lost. After two, the app succeeds by itself within a minute.
// After four, it has marked the message as failed by then, and the person sends it again by hand.
it.each([
  ['sends it again', 2, false],
  ['lets the person try', 4, true],
])(
  'if a message gets no answer although the connection works, %s, and it arrives only once',
  async (_, lost, fails) => {
    const { chats, list, trouble, world, sending } = await open('Noor Haddad');
    const chat = list().find(({ title }) => title === 'Bo Li') as Conversation;
    for (let count = 0; count < lost; count++) {
      trouble('sendMessageMkII', { drop: true });
    }
    void chats.sendMessageMkII(chats.newMessage('Are you there?', chat), chat);
    // A minute of fake time has to cover the automatic attempts in both cases.
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
    const last = async () => (await known(chats, chat.conversationId)).messages.at(-1) as ConversationMessage;
    expect(!!(await last()).sendFailed).toBe(fails);
    if (fails) {
      await sending.resendMessage(await last());
    }
    expect((await last()).conversationMessageId).toBeGreaterThan(0);
    const texts = chatsOf(world)
      .all.get(chat.conversationId)
      ?.messages.map(({ message }) => message);
    // A lost answer doesn't mean a lost message: the server may have stored it already. Counting
    // equal texts there shows that the repeated attempts didn't add a second copy.
    expect(texts?.filter((text) => text === 'Are you there?')).toHaveLength(1);
  },
);

// A poll takes two steps: first a message is sent to the chat, then the question is saved and tied
// to that message's id. Until both are done, the list has no question to show.
it('shows a poll’s question in the list, also after a restart and before the chat was opened', async () => {
  const { world, store, chats, list } = await open('Noor Haddad');
  const team = list().find(({ title }) => title === 'Women’s 2nds') as Conversation;
  const sent = await chats.sendPollMessage(team.conversationId);
  // The zeros are placeholders for ids that the server hasn't given out yet.
  const option = { pollAnswerOptionId: 0, pollQuestionId: 0, orderIndex: 0 };
  const none = { created: 0, edited: 0, createdById: 0, editedById: 0, dravoVoucherId: -1, pollAnswers: [] };
  const poll: PollQuestion = {
    ...none,
    pollQuestionId: 0,
    questionText: 'Who drives?',
    allowMultipleAnswers: false,
    type: 'BASIC',
    pollAnswerOptions: ['Me', 'Not me'].map((answerText) => ({ ...option, answerText })),
  };
  const messageId = sent?.conversationMessageId ?? 0;
  await TestBed.inject(PollsService).savePoll(poll, 'CONVERSATION_MESSAGE', messageId, 'saltmarsh');

  // The first device continues with the stored data, and the second begins with none, so the
  // question must come from the store as well as from a full load. Both read it from the list
  // without opening the chat.
  const again = await open('Noor Haddad', { world, store });
  const other = await open('Noor Haddad', { world });
  for (const device of [again, other]) {
    expect(device.list()[0]?.messages.at(-1)?.poll?.questionText).toBe('Who drives?');
  }
});

// The two events are pushed with no time in between, so the question may be handled while its
// message is still being added. Whichever is finished first, the message must end up with its
// poll.
it('shows a poll whose question and message arrive together, as after a lost connection', async () => {
  const { world, chats, list } = await open('Noor Haddad');
  const { conversationId } = list().find(({ title }) => title === 'Women’s 2nds') as Conversation;
  const server = chatsOf(world);
  const chat = server.all.get(conversationId)!;
  const [noor, wren] = ['Noor Haddad', 'Wren Ito'].map((name) => world.personNamed(name).userAccountId);
  const sent = server.addMessage(chat, { userAccountId: wren!, message: chats.POLL_TIME_MESSAGE });
  const { conversationMessageId: resourceId } = sent;
  // The versions are told apart by `edited`: this one has 2, and the late one below has 1, so the
  // late one must not replace it.
  const pollQuestion = { pollQuestionId: 900, questionText: 'Who drives?', edited: 2 } as PollQuestion;
  // This links the question to the message: `targetId` is the poll, and `resourceId` is the id of
  // the message that shows it.
  const resourceTag = { targetType: 'POLL_QUESTION', targetId: 900, resourceId };
  world.push('sendMessage', 'saltmarsh', server.showMessage(chat, sent, noor!), [noor!]);
  world.push('savePoll', 'saltmarsh', { pollQuestion, resourceTag }, [noor!]);
  await vi.advanceTimersByTimeAsync(3000);
  // An older answer from the server, which was lost at first and arrives late.
  const before = { ...pollQuestion, questionText: 'Who?', edited: 1 };
  world.push('answerPoll', 'saltmarsh', { pollQuestion: before, resourceTag }, [noor!]);
  await vi.advanceTimersByTimeAsync(1000);
  const { messages } = await known(chats, conversationId);
  expect(messages.at(-1)?.poll?.questionText).toBe('Who drives?');
});

// A message in an ordinary chat counts for its own club, whereas one in the support chat counts
// for every club checked here. For `saltmarsh` the number goes 3, 4, 5 and back to 3, and for
// `tern` it rises by one and falls again.
it('counts unread messages in each club, and announces new ones', async () => {
  const { world, chats, list, toasts, userAccountId } = await open('Noor Haddad');
  const clubs = TestBed.inject(ClubService);
  const count = (code: string) => clubs.getClubs().find(({ club }) => club === code)?.unreadChatCount ?? 0;
  const before = { saltmarsh: count('saltmarsh'), tern: count('tern') };
  expect(before.saltmarsh).toBe(3);

  const bo = list().find(({ title }) => title === 'Bo Li') as Conversation;
  const write = async (conversationId: number, club: string) => {
    const server = chatsOf(world);
    const chat = server.all.get(conversationId) as Chat;
    // Picks a member other than Noor as the author, since her own message would neither be unread
    // nor be announced.
    const other = chat.members.find((member) => member.userAccountId !== userAccountId)!;
    const message = server.addMessage(chat, {
      userAccountId: other.userAccountId,
      message: '<b>Ball</b> found',
    });
    world.push('sendMessage', club, server.showMessage(chat, message, userAccountId), [userAccountId]);
    await vi.advanceTimersByTimeAsync(100);
    return message;
  };
  const { conversationMessageId } = await write(bo.conversationId, 'saltmarsh');
  expect(count('saltmarsh')).toBe(before.saltmarsh + 1);
  // The toast gives the author's first name and the text without its markup: "<b>Ball</b> found"
  // becomes "Ball found".
  expect(toasts).toHaveBeenLastCalledWith('Bo: Ball found', undefined, expect.anything());

  const support = list().find(({ title }) => title === 'Brivel Support') as Conversation;
  await write(support.conversationId, 'support');
  expect([count('saltmarsh'), count('tern')]).toEqual([before.saltmarsh + 2, before.tern + 1]);

  // Reading Bo's message takes away one, and archiving the support chat takes away the other
  // without reading it. The chats are fetched again because the objects from the list are older
  // than the new messages.
  await chats.viewedMessage(await known(chats, bo.conversationId), conversationMessageId);
  await chats.toggleArchiveChat(await known(chats, support.conversationId), 1);
  expect([count('saltmarsh'), count('tern')]).toEqual([before.saltmarsh, before.tern]);
});

// The device loaded the chat before Tomasz was added on the server, so his messages come from
// somebody missing in its first copy of the members.
it('counts and announces messages from people who have only just joined the team', async () => {
  const { world, chats, list, toasts, userAccountId } = await open('Noor Haddad');
  const { conversationId, newMessages = 0 } = list().find(({ title }) => title === 'Women’s 2nds')!;
  const server = chatsOf(world);
  const chat = server.all.get(conversationId) as Chat;
  const { userAccountId: tomasz } = world.personNamed('Tomasz Quill');
  server.addMember(chat, tomasz);
  for (const text of ['Hello Noor', 'Which shirt do I get?']) {
    // The server keeps the placeholder `!{firstName}`, and the reader must see their own first
    // name there: "Hello !{firstName}" is shown as "Hello Noor". The second text has no name in
    // it, so `replace` leaves it unchanged.
    const message = server.addMessage(chat, {
      userAccountId: tomasz,
      message: text.replace('Noor', '!{firstName}'),
    });
    world.push('sendMessage', 'saltmarsh', server.showMessage(chat, message, userAccountId), [userAccountId]);
    await vi.advanceTimersByTimeAsync(100);
    expect(toasts).toHaveBeenLastCalledWith(`Tomasz: ${text}`, undefined, expect.anything());
    expect(list().find((one) => one.conversationId === conversationId)?.recentMessage).toBe(text);
  }
  expect((await known(chats, conversationId)).newMessages).toBe(newMessages + 2);
});

// The message has no text, and none of the photo's 9 bytes are uploaded yet. The list must still
// describe it, here with the translation key for a photo.
it('mentions a photo in the list while it is being uploaded', async () => {
  const { chats, list } = await open('Noor Haddad');
  const chat = list().find(({ title }) => title === 'Women’s 2nds')!;
  const photo = { name: 'mud.png', type: 'image/png', progress: { bytesUploaded: 0, bytesTotal: 9 } };
  await chats.preSendMessage({ ...chats.newMessage('', chat), pendingAttachments: [photo] }, chat);
  await vi.advanceTimersByTimeAsync(100);
  expect(list().find(({ title }) => title === 'Women’s 2nds')?.recentMessage).toBe('chatView.attached.photo');
});

// The same messages can reach the device twice, through a push and through loading the chat. The
// clock stands still during the loop, so pushes and answers pile up and are handled in a mixed
// order.
it('counts each message once if the list is loaded while many messages arrive', async () => {
  const { world, chats, list, userAccountId } = await open('Noor Haddad');
  const { conversationId, newMessages = 0 } = list().find(({ title }) => title === 'Bo Li') as Conversation;
  const server = chatsOf(world);
  const chat = server.all.get(conversationId) as Chat;
  const bo = world.personNamed('Bo Li').userAccountId;
  for (let count = 0; count < 12; count++) {
    const message = server.addMessage(chat, { userAccountId: bo, message: `Goal ${count}` });
    world.push('sendMessage', 'saltmarsh', server.showMessage(chat, message, userAccountId), [userAccountId]);
    // True for the counts 3, 7 and 11, so the chat is loaded after the fourth, eighth and twelfth
    // message.
    if (count % 4 === 3) {
      void chats.getConversationWs(conversationId);
    }
  }
  await vi.advanceTimersByTimeAsync(3000);
  expect((await known(chats, conversationId)).newMessages).toBe(newMessages + 12);
});

// The subscription stands in for an open chat screen, which reports the newest message as read as
// soon as it is shown.
it('doesn’t count a message as unread if its chat is open', async () => {
  const { world, chats, list, userAccountId } = await open('Noor Haddad');
  const { conversationId } = list().find(({ title }) => title === 'Bo Li') as Conversation;
  TestBed.inject(ChatDisplayService)
    .watchConversation(conversationId)
    .subscribe((chat) => {
      const latest = chat?.messages.at(-1)?.conversationMessageId ?? 0;
      // Reporting changes the chat, which can make it emit again. By then `viewedId` has caught up
      // with the newest id, so this condition stops the cycle.
      if (chat && latest > (chat.userConversationData?.viewedId ?? 0)) {
        void chats.viewedMessage(chat, latest);
      }
    });
  const server = chatsOf(world);
  const chat = server.all.get(conversationId) as Chat;
  const message = server.addMessage(chat, {
    userAccountId: world.personNamed('Bo Li').userAccountId,
    message: 'Hi',
  });
  world.push('sendMessage', 'saltmarsh', server.showMessage(chat, message, userAccountId), [userAccountId]);
  await vi.advanceTimersByTimeAsync(3000);
  expect((await known(chats, conversationId)).newMessages).toBe(0);
});

// The receipts tell Noor how far Bo has read, first the newest message and then the one before it.
// With the ids 50 and 49, the value must stay at 50, because a receipt may move it forward but not
// back.
it('keeps the latest read message if another device reports an older one', async () => {
  const { world, chats, list, userAccountId } = await open('Noor Haddad');
  const { conversationId, messages } = list().find(({ title }) => title === 'Bo Li') as Conversation;
  const bo = world.personNamed('Bo Li').userAccountId;
  const newest = messages.at(-1)?.conversationMessageId ?? 0;
  for (const conversationMessageId of [newest, newest - 1]) {
    const receipt = { conversationId, conversationMessageId, userAccountId: bo, viewedTimestamp: Date.now() };
    world.push('viewedMessage', 'saltmarsh', receipt, [userAccountId]);
    await vi.advanceTimersByTimeAsync(100);
  }
  const { conversationUsers } = await known(chats, conversationId);
  expect(conversationUsers.find((user) => user.userAccountId === bo)?.viewedId).toBe(newest);
});

// The phone has no app of its own here. Its requests go straight to the server in Noor's name, and
// her open app has to learn of them from the server.
it('follows changes from another device, and doesn’t count messages in archived chats', async () => {
  const { world, chats, list, userAccountId } = await open('Noor Haddad');
  const { conversationId, conversationHash } = list().find(({ title }) => title === 'Bo Li') as Conversation;
  const phone = new RequestDispatcher(world);
  const onPhone = async (method: string, fields: object) => {
    const asked = { method, club: 'saltmarsh', conversationId, conversationHash, ...fields };
    await phone.answer(asked, { userId: userAccountId });
    await vi.advanceTimersByTimeAsync(100);
    return known(chats, conversationId);
  };
  const before = chats.unreadTotal.value;
  // The chat had nothing unread, so marking it unread counts as one message and raises the total
  // by one. Archiving the same chat takes it out of the total again.
  expect((await onPhone('markUnread', { targetUserAccountId: userAccountId })).newMessages).toBe(1);
  expect(chats.unreadTotal.value).toBe(before + 1);
  expect(isArchivedConversation(await onPhone('toggleArchiveConversation', { overrideToggle: 1 }))).toBe(
    true,
  );
  expect(chats.unreadTotal.value).toBe(before);
});

// Both chats are unknown to the device, and their first messages arrive only 300 ms apart. The
// second must not get lost while the app is still dealing with the first.
it('shows both of two new chats that begin shortly after each other', async () => {
  const { world, list, userAccountId, asked } = await open('Noor Haddad');
  // Lets the loading at the start finish completely, so that only the new chats cause requests
  // from here on.
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  const begin = async (title: string) => {
    const server = chatsOf(world);
    const other = world.personNamed('Wren Ito').userAccountId;
    const chat = server.startChat('saltmarsh', [other, userAccountId], { title, conversationType: 'Group' });
    const hello = server.addMessage(chat, { userAccountId: other, message: 'Hello' });
    world.push('sendMessage', 'saltmarsh', server.showMessage(chat, hello, userAccountId), [userAccountId]);
    await vi.advanceTimersByTimeAsync(300);
  };
  await begin('Lifts to Tern');
  await begin('Kit wash');
  const titles = list().map(({ title }) => title);
  expect(titles).toEqual(expect.arrayContaining(['Lifts to Tern', 'Kit wash']));
  // A `syncTimestamp` of -1 asks for everything. The single request of this kind belongs to the
  // start, so the new chats were added without loading the whole list again.
  const whole = asked('syncConversations').filter(({ fields }) => fields['syncTimestamp'] === -1);
  expect(whole).toHaveLength(1);
});

// Leaving and joining are imitated by setting the list of clubs without `tern` and then with it.
// The chats of `tern` are recognised by the address book they belong to.
it('loads all chats of a club, including old ones, as soon as the person joins it', async () => {
  const { chats, asked } = await open('Noor Haddad');
  const clubs = TestBed.inject(ClubService);
  const all = clubs.getClubs();
  const tern = all.find(({ club }) => club === 'tern')?.addressBookId;
  const ofTern = () =>
    TestBed.inject(StoredConversationsService).list.filter(({ addressBookId }) => addressBookId === tern);
  clubs.setClubs(all.filter(({ club }) => club !== 'tern'));
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  // Loading everything again while the club is missing clears its chats from the device, which
  // gives the test an empty starting point.
  await chats.reSyncAll();
  expect(ofTern()).toEqual([]);

  const before = asked('syncConversations').length;
  clubs.setClubs(all);
  await vi.advanceTimersByTimeAsync(1000);
  expect(ofTern().length).toBeGreaterThan(0);
  // Only the unread numbers differ in this list. This must not look like joining a club, so the
  // number of sync requests may grow by just one in total.
  clubs.setClubs(all.map((club) => ({ ...club, unreadChatCount: 7 })));
  await vi.advanceTimersByTimeAsync(3000);
  expect(asked('syncConversations')).toHaveLength(before + 1);
});

// The second start is given the clubs with the counts from the first one. The total has to come
// from the chats themselves, and these old numbers must neither replace it nor be added to it.
it('counts unread messages again after a restart, even if the clubs still have their numbers', async () => {
  const { world, store, chats } = await open('Noor Haddad');
  const total = chats.unreadTotal.value;
  const clubs = TestBed.inject(ClubService).getClubs();
  await signIn('Noor Haddad', { world, store });
  const again = TestBed.inject(ChatService);
  TestBed.inject(ClubService).nextAllClubs(clubs, 'saltmarsh');
  await vi.advanceTimersByTimeAsync(8000);
  // Without this check, two totals of zero would pass as equal.
  expect(total).toBeGreaterThan(0);
  expect(again.unreadTotal.value).toBe(total);
});

// The message is still on its way when the app discards and reloads its data. It exists only on
// the device as far as the app knows, so reloading must not drop it.
it('keeps unsent messages when all data is loaded again', async () => {
  const { chats, list, setOnline, trouble } = await open('Noor Haddad');
  const chat = list().find(({ title }) => title === 'Bo Li') as Conversation;
  // This delay is far longer than the 11 seconds the test lasts, so the first attempt can't get
  // its answer in that time.
  trouble('sendMessageMkII', { delay: 100_000 });
  void chats.sendMessageMkII(chats.newMessage('Still here', chat), chat);
  setOnline(false);
  // Not awaited yet, because loading can't finish while the device is offline. The list must still
  // show all 12 chats in the meantime.
  const sync = chats.reSyncAll();
  await vi.advanceTimersByTimeAsync(5000);
  expect(list()).toHaveLength(12);
  setOnline(true);
  await vi.advanceTimersByTimeAsync(6000);
  await sync;
  const { messages } = await known(chats, chat.conversationId);
  expect(messages.map(({ message }) => message)).toContain('Still here');
});

// The same search runs three times. The first is refused, the second creates the chat, and the
// third must find that one instead of creating another.
it('starts only one chat with a member, and removes it if the server refuses it', async () => {
  const { list, trouble, store } = await open('Noor Haddad');
  const navigate = vi.spyOn(TestBed.inject(NavController), 'navigateForward').mockResolvedValue(true);
  const book = TestBed.inject(AddressBookService);
  const wren = book.getViewAddressBook().find(({ firstName }) => firstName === 'Wren') as Contact;
  const find = async () => {
    void TestBed.inject(OpenChatService).findAndOpenStandardChat(wren.userAccountId);
    await vi.advanceTimersByTimeAsync(1000);
  };
  trouble('createConversation', { refuse: 'Not today' });
  await find();
  expect(list()).toHaveLength(12);
  expect(navigate).not.toHaveBeenCalled();

  await find();
  const chat = list().find(({ title }) => title === 'Wren Ito') as Conversation;
  expect(chat.conversationHash).not.toBe('');
  await find();
  expect(list()).toHaveLength(13);
  const opened = navigate.mock.calls.map(([path]) => path);
  // Two entries, because the refused attempt opens nothing, and both lead to the same chat.
  expect(opened).toEqual(Array(2).fill(`/app/chats/open/${chat.conversationId}`));
  const rows = await store.getCollectionData(StoreCollection.CONVERSATIONS);
  // Ids below 1 belong to chats the server hasn't confirmed. None may stay in the store, or the
  // refused chat would come back after a restart.
  expect(rows.filter(({ conversationId }) => conversationId < 1)).toEqual([]);
});

it('puts a prepared text before the person’s own draft, even in an open chat', async () => {
  const { chats, list, drafts } = await open('Noor Haddad');
  const { conversationId } = list()[0] as Conversation;
  // Collects each announced change. The exact comparison below also shows that the person's own
  // `updateDraft` isn't announced here, only the two prepared texts.
  const texts: string[] = [];
  drafts.draftChanges.subscribe(({ draft }) => texts.push(draft.pendingMessageText ?? ''));
  drafts.updateDraft(conversationId, { pendingMessageText: 'About the bus' });
  for (const text of ['Can you play?', 'Can you train?']) {
    void chats.prepareMessage(conversationId, text);
    await vi.advanceTimersByTimeAsync(1000);
  }
  // The second prepared text takes the place of the first instead of being put on top of it, so
  // the draft doesn't grow with each request.
  expect(texts).toEqual(['Can you play?\nAbout the bus', 'Can you train?\nAbout the bus']);
  expect(list().find((chat) => chat.conversationId === conversationId)?.pendingMessageText).toBe(texts[1]);
});

// Storing a written draft may take a moment, and the test allows 1500 ms for it. An emptied draft
// has only 100 ms, and its row has to be gone rather than stay with no text.
it('removes a sent draft from the device before another tab can load it', async () => {
  const { list, store, drafts } = await open('Noor Haddad');
  const { conversationId } = list()[0] as Conversation;
  const kept = async (pendingMessageText: string, pause: number) => {
    drafts.updateDraft(conversationId, { pendingMessageText });
    await vi.advanceTimersByTimeAsync(pause);
    const rows = await store.getCollectionData(StoreCollection.DRAFTS);
    return rows.map((row) => row.pendingMessageText);
  };
  expect(await kept('I can bring the cones', 1500)).toEqual(['I can bring the cones']);
  expect(await kept('', 100)).toEqual([]);
});

// The first round meets the single refusal and has to report false. The second starts right after
// it and gets only one second, so it would fail if the app held back before trying again.
it('reports whether a new device has loaded all chats, and can try again at once', async () => {
  const device = await signIn('Noor Haddad');
  const chats = TestBed.inject(ChatService);
  device.trouble('syncConversations', { refuse: 'Not now' });
  device.enter('saltmarsh');
  for (const expected of [false, true]) {
    // The promise is kept and awaited only after the clock has moved, since loading depends on
    // timers.
    const isComplete = chats.ensureAllChatsAreLoaded();
    await vi.advanceTimersByTimeAsync(expected ? 1000 : 8000);
    expect(await isComplete).toBe(expected);
  }
});

// Membership follows the roles: the test changes a member's roles and then lets the server update
// the chats of these teams. With N people at first, the counts must be N + 1, N and N - 1.
it('updates the members of a chat as soon as somebody joins or leaves the team', async () => {
  const { chats, list, world } = await open('Noor Haddad');
  const chat = list().find(({ title }) => title === 'Women’s 2nds') as Conversation;
  const teamIds = chat.labels!.map(({ contactLabelId }) => contactLabelId);
  const move = async (name: string, isOn: boolean) => {
    const member = world.membership('saltmarsh', world.personNamed(name).userAccountId)!;
    // Joining copies the member's first role with the team's id in it, so the member needs at
    // least one role already. Leaving removes all roles in the teams of this chat.
    member.roles = isOn
      ? [...member.roles, { ...member.roles[0]!, teamId: teamIds[0]! }]
      : member.roles.filter(({ teamId }) => !teamIds.includes(teamId));
    chatsOf(world).updateTeamChats(member, teamIds);
    await vi.advanceTimersByTimeAsync(1000);
    const { conversationUsers, userConversationData: own } = await known(chats, chat.conversationId);
    // The count goes through `isInConversation`, so it doesn't depend on whether people who left
    // are still listed. The second value says whether Noor herself still belongs to the chat.
    return [conversationUsers.filter(isInConversation).length, own && isInConversation(own)];
  };
  const there = chat.conversationUsers.filter(isInConversation).length;
  expect(await move('Tomasz Quill', true)).toEqual([there + 1, true]);
  expect(await move('Tomasz Quill', false)).toEqual([there, true]);
  expect(await move('Noor Haddad', false)).toEqual([there - 1, false]);
});

// Each call gets 30 seconds, and losing two answers makes it end without a result although the
// server has stored the message. Asking again must find that message instead of adding another.
it('sends a poll’s message only once, even if the first answer gets lost', async () => {
  const { chats, list, world, trouble } = await open('Noor Haddad');
  const { conversationId } = list().find(({ title }) => title === 'Quiz and curry night')!;
  const polls = () =>
    chatsOf(world)
      .all.get(conversationId)!
      .messages.filter(({ message }) => message === chats.POLL_TIME_MESSAGE).length;
  const ask = async () => {
    const sent = chats.sendPollMessage(conversationId);
    await vi.advanceTimersByTimeAsync(30_000);
    return sent;
  };
  const before = polls();
  for (let times = 0; times < 2; times++) {
    trouble('sendMessage', { drop: true });
  }
  // The elements are evaluated from left to right, so the messages are counted after `ask` has
  // finished.
  expect([await ask(), polls()]).toEqual([undefined, before + 1]);
  expect([(await ask())?.conversationId, polls()]).toEqual([conversationId, before + 1]);
  // The next poll has its own message. If the person cancels it, this message is deleted.
  for (let times = 0; times < 2; times++) {
    trouble('sendMessage', { drop: true });
  }
  expect([await ask(), polls()]).toEqual([undefined, before + 2]);
  void TestBed.inject(NewPollService).deleteAbandonedPoll(conversationId);
  await vi.advanceTimersByTimeAsync(1000);
  // The last two messages are those of the two polls. Only the newer one belongs to the cancelled
  // poll, so the earlier one must stay.
  const isDeleted = chatsOf(world).all.get(conversationId)!.messages.slice(-2).map(isDeletedMessage);
  expect(isDeleted).toEqual([false, true]);
});

it('notices at once that the person has left a group', async () => {
  const { chats, list, world } = await open('Noor Haddad');
  const chat = list().find(({ title }) => title === 'Quiz and curry night') as Conversation;
  void chats.conversationRemoveUser(chat, world.personNamed('Noor Haddad').userAccountId);
  await vi.advanceTimersByTimeAsync(1000);
  const { userConversationData: own } = await known(chats, chat.conversationId);
  // A missing entry fails the test too, since `own` would then be undefined and not false.
  expect(own && isInConversation(own)).toBe(false);
});

// The quote exists in two places when the original is deleted: in an answer already sent, and in a
// draft that is still being written. Both copies must lose the text and name the person who
// deleted it.
it('hides a deleted message in the answers that quote it', async () => {
  const world = new World();
  const writer = await open('Maëlle Kowalczyk', { world });
  const reader = await open('Noor Haddad', { world });
  const { conversationId } = reader.list().find(({ title }) => title === 'Women’s 2nds') as Conversation;
  // Fetches the chat again before writing, so that a quote set in the draft a moment ago is part
  // of what is sent. Afterwards it returns the stored message.
  const say = async ({ chats }: typeof reader, text: string) => {
    const chat = await known(chats, conversationId);
    await chats.sendMessageMkII(chats.newMessage(text, chat), chat);
    await vi.advanceTimersByTimeAsync(1000);
    return (await known(chats, conversationId)).messages.at(-1) as ConversationMessage;
  };
  const secret = await say(writer, 'Her number is 0123');
  await reader.drafts.setQuotedMessage(conversationId, secret);
  expect((await say(reader, 'Thanks')).quotedMessage?.message).toBe('Her number is 0123');

  await reader.drafts.setQuotedMessage(conversationId, secret);
  await writer.chats.markAsDeleted(secret, await known(writer.chats, conversationId));
  await vi.advanceTimersByTimeAsync(1000);
  const { messages, pendingQuotedMessage } = await known(reader.chats, conversationId);
  for (const quoted of [messages.at(-1)?.quotedMessage, pendingQuotedMessage]) {
    expect(quoted).toMatchObject({ message: '', deletorId: writer.userAccountId });
  }
});

// The refusal and the missing answer both end on the list of chats, but with different
// explanations.
it.each([
  ['isn’t theirs', { refuse: 'Not yours' }, 'chatView.notHere'],
  ['doesn’t come', { drop: true }, 'No answer'],
])('returns to the list and explains why, if a link leads to a chat that %s', async (_, trouble, why) => {
  const device = await open('Noor Haddad');
  const router = TestBed.inject(Router);
  // The address must point to chat 999, so that the failure concerns the chat the person is
  // looking at.
  vi.spyOn(router, 'url', 'get').mockReturnValue('/app/chats/open/999');
  const navigate = vi.spyOn(router, 'navigateByUrl').mockResolvedValue(true);
  const toast = vi.spyOn(TestBed.inject(ToastService), 'presentToast').mockResolvedValue();
  // Spoils two requests, so a second try wouldn't succeed either.
  for (let tries = 0; tries < 2; tries++) {
    device.trouble('getConversation', trouble);
  }
  void device.chats.loadStoredConversationMessages(999);
  // Long enough for the case in which no answer comes and the app has to give up waiting.
  await vi.advanceTimersByTimeAsync(40_000);
  expect(navigate).toHaveBeenCalledWith('/app/chats');
  expect(toast).toHaveBeenCalledWith(why);
});

it('reads the id of the open chat from the address', async () => {
  const { chats } = await open('Noor Haddad');
  const idIn = (address: string) => {
    chats.openChatChecker(address);
    return chats.openChatIdSubject.value;
  };
  // Only the first number after the path counts, so "open/123/456" gives 123 and "open/1/22" gives
  // 1. The id can also follow `#chatId=`.
  expect(
    [
      '/app/chats/open/123?detail',
      '/app/chats/open-md/45',
      '/x#chatId=77',
      '/app/chats/open/123/456',
      '/app/chats/open/1/22',
    ].map(idIn),
  ).toEqual([123, 45, 77, 123, 1]);
  // An address without an id clears the value. Otherwise the chat opened last would still count as
  // open.
  expect(idIn('/app/chats')).toBeUndefined();
});

/**
 * The seed is part of the test's name, so a failing run can be repeated by setting `SEED` to it. A
 * missing, non-numeric or zero value leads to a random seed below one million.
 */
const seed = Number(process.env['SEED']) || Math.floor(Math.random() * 1_000_000);

// Three devices, two of them Noor's, act at random on the same chat while connections and answers
// fail. Afterwards everything gets time to settle, and each device must show what the server
// holds.
it(`ends with the same messages on every device, whatever gets lost (SEED=${seed})`, async () => {
  const dice = new Dice(seed);
  const world = new World();
  const tablet = await open('Noor Haddad', { world });
  const phone = await open('Noor Haddad', { world });
  const other = await open('Maëlle Kowalczyk', { world });
  const devices = [tablet, phone, other];
  const chat = tablet.list().find(({ title }) => title === 'Women’s 2nds') as Conversation;
  const { conversationId } = chat;
  const sent: string[] = [];

  for (let turn = 0; turn < 120; turn++) {
    const device = dice.pick(devices);
    const { chats, messageSync } = device;
    const held = await known(chats, conversationId);
    // Messages with the id 0 are left out, since the server doesn't know them yet and they can't
    // be named in a deletion.
    const own = held.messages.filter(
      (message) => message.userAccountId === device.userAccountId && message.conversationMessageId > 0,
    );
    const act = dice.roll();
    if (act < 0.55) {
      // The turn number makes each text unique, so a text found twice at the end is one message
      // delivered twice.
      const text = `Message ${turn}`;
      sent.push(text);
      void chats.sendMessageMkII(chats.newMessage(text, held), held);
    } else if (act < 0.65 && own.length) {
      void chats.markAsDeleted(dice.pick(own), held);
    } else if (act < 0.8) {
      device.setOnline(dice.chance(0.5));
    } else if (act < 0.9) {
      device.trouble('sendMessageMkII', { drop: true });
    } else {
      void chats.loadStoredConversationMessages(conversationId);
      void messageSync.loadMissedMessages(conversationId);
    }
    // The pause varies from a millisecond to four seconds, so new actions often begin while
    // earlier ones are still waiting for an answer.
    await vi.advanceTimersByTimeAsync(dice.between(1, 4000));
  }

  for (const device of devices) {
    device.setOnline(true);
  }
  // With all devices online, this gives the waiting messages and deletions time for their repeated
  // attempts.
  await vi.advanceTimersByTimeAsync(200_000);
  for (const { messageSync } of devices) {
    // Loading and `settle` have to run together, because the answer only comes while the clock is
    // moving.
    await Promise.all([messageSync.loadMissedMessages(conversationId), settle()]);
  }

  const shown = await Promise.all(
    devices.map(async ({ chats }) => {
      // Goes back through the chat step by step until `lookBack` reports that nothing is left.
      // `settle` moves the clock meanwhile, and if it finishes first, its undefined result ends
      // the loop as well.
      while (await Promise.race([lookBack(chats, conversationId), settle()])) {}
      return (await known(chats, conversationId)).messages.map(asLine);
    }),
  );
  const atServer = chatsOf(world).all.get(conversationId)?.messages ?? [];
  const expected = atServer.map(asLine);
  for (const list of shown) {
    expect(list).toEqual(expected);
  }
  const texts = atServer.map(({ message }) => message);
  for (const text of sent) {
    // Fails both for a message that got lost and for one that arrived more than once.
    expect(texts.filter((one) => one === text)).toEqual([text]);
  }
});

/**
 * Reduces a message to its id, deletion state and author, for instance "12 false 7", so that lists
 * from a device and from the server can be compared in order. Being a constant defined after the
 * tests that use it, it must only be called while the tests run, not while the module loads.
 */
const asLine = (message: Pick<ConversationMessage, 'conversationMessageId' | 'userAccountId' | 'deleted'>) =>
  `${message.conversationMessageId} ${isDeletedMessage(message)} ${message.userAccountId}`;

/** Scrolls up in the chat. This first loads missing messages between the known ones, and then older messages. */
async function lookBack(chats: ChatService, conversationId: number): Promise<boolean> {
  const { messages } = await known(chats, conversationId);
  // A message whose `previousMessageId` differs from the one before it in the list has a gap in
  // front of it. With the ids 5, 6 and 9, where 9 names 8 as its predecessor, the gap is before 9.
  // The first message is skipped, as older ones may simply not be loaded yet.
  const gap = messages.find(
    ({ previousMessageId }, at) => at && previousMessageId !== messages[at - 1]?.conversationMessageId,
  );
  if (!gap) return chats.wsPreviousMessages(conversationId);
  await chats.getMissingPrevious(gap.conversationMessageId, conversationId);
  // Filling one gap may leave others, so the caller has to look again.
  return true;
}

async function known(chats: ChatService, conversationId: number): Promise<Conversation> {
  // Gets the current state of the chat, as objects fetched earlier don't show later changes. A
  // missing chat stops the test with a clear message.
  const { chat } = await chats.getConversation(conversationId);
  if (!chat) throw new Error('The conversation is gone');
  return chat;
}

/** Waits until the server has answered. */
async function settle(): Promise<undefined> {
  // The undefined result matters in the race while looking back, where it counts as "no more".
  await vi.advanceTimersByTimeAsync(1000);
}

// The flag is set before the chat service is created and the club is entered, so it applies from
// the start. The sync is also requested directly, which shows that the restriction doesn't depend
// only on what starts it.
it('loads no chats while an administrator views the app as another member', async () => {
  const device = await signIn('Noor Haddad');
  Object.assign(TestBed.inject(UserAccountService), { isAdministratorAsMember: true });
  const chats = TestBed.inject(ChatService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(10_000);
  void chats.wsSyncConversations();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(device.asked('syncConversations')).toEqual([]);
  expect(TestBed.inject(StoredConversationsService).list).toEqual([]);
});

// The chat with Bo Li is made old on the server before the device loads it. It is then tidied up
// twice, once with a draft in it and once without.
it('removes chats that were idle for a year if the person wants that, and stores the time', async () => {
  const world = new World();
  const account = world.personNamed('Noor Haddad');
  account.brivelSettings = { ...account.brivelSettings, optimiseChats: true };
  const pair = [account, world.personNamed('Bo Li')].map(({ userAccountId }) => userAccountId);
  // Finds the chat of exactly these two people. Checking the length matters, since a team chat
  // that also includes both of them must not match.
  const isOld = ({ members }: Chat) =>
    members.length === 2 && members.every(({ userAccountId }) => pair.includes(userAccountId));
  const old = [...chatsOf(world).all.values()].find(isOld);
  for (const message of old?.messages ?? []) {
    // 400 days is safely beyond a year, and all messages are moved so that no recent one keeps the
    // chat.
    message.sentTimestamp -= 400 * DAY_MS;
  }

  const { chats, list, drafts } = await open('Noor Haddad', { world });
  const titles = () => list().map(({ title }) => title);
  const tidyUp = async (pendingMessageText: string) => {
    drafts.updateDraft(old?.record.conversationId ?? 0, { pendingMessageText });
    // Resets the time of the last clearing before each run, so that the second run isn't put off
    // because of the first.
    chats.lastCleared = 0;
    void chats.wsSyncConversations();
    await vi.advanceTimersByTimeAsync(3000);
    return titles();
  };
  // An unfinished draft protects the chat even though its messages are old enough. Once the draft
  // is empty, the chat goes.
  expect(await tidyUp('Dear Bo')).toContain('Bo Li');
  expect(await tidyUp('')).not.toContain('Bo Li');
  // Read from the account in the world, so the time has reached the server and isn't only known to
  // this device.
  expect(account.brivelSettings.lastOptimisedChats).toBeGreaterThan(0);
});
