import { isUpcoming } from '@common/events';
import { DAY_MS, HOUR_MS } from '@common/time';
import { ChatStatusMessage, type ConversationUser, POLL_TIME_MESSAGE } from '@common/wire/chats';
import type { Method } from '@common/wire/wire';
import { describe, expect, it } from 'vitest';
import { clockOf } from '../clock';
import { directoryOf } from '../contacts/state';
import { calendarOf } from '../events/state';
import { notificationsOf } from '../newsfeed/notifications';
import { RequestDispatcher } from '../request-dispatcher';
import { storageOf } from '../shared/storage';
import { completeRequest } from '../testing/whole';
import { type Member, World } from '../world';
import { chatsOf } from './state';

function server() {
  const world = new World();
  const pushed: { userIds?: number[]; method: string; data?: unknown }[] = [];
  world.sendPush = (push) => pushed.push(push);
  const dispatcher = new RequestDispatcher(world);
  const ask = async (name: string, method: string, fields: object = {}) => {
    const { userAccountId } = world.personNamed(name);
    const answer = await dispatcher.answer(
      { ...completeRequest(method as Method, fields), method, club: 'saltmarsh' },
      { userId: userAccountId },
    );
    const { responseType, responseMessage, responseData } = JSON.parse(answer ?? '{}');
    return responseType === 'error' ? (responseMessage as string) : responseData;
  };
  const chat = (title: string) => {
    const found = [...chatsOf(world).all.values()].find(({ record }) => record.title === title);
    if (!found) throw new Error(`There is no ${title}`);
    const { conversationId, conversationHash } = found.record;
    return { ...found, key: { conversationId, conversationHash } };
  };
  return { world, pushed, ask, chat };
}

const said = { message: 'Hello', sentLocal: 5, attachments: [], quotedMessageId: -1 };

it('shows a conversation only to its members', async () => {
  const { ask, chat, pushed } = server();
  const { key, messages } = chat('Tour committee');
  const conversationMessageId = messages[0]?.conversationMessageId;
  const asked = { ...key, lastReceivedMessageId: -1, conversationMessageId, targetUserAccountId: 1001 };
  for (const method of [
    'syncConversationMessages',
    'previousMessages',
    'getConversationMessage',
    'getConversation',
    'sendMessage',
    'deleteMessage',
    'viewedMessage',
    'typingMessage',
    'conversationAddUser',
    'markUnread',
  ]) {
    expect(await ask('Tomasz Quill', method, { ...said, ...asked })).toBe('We can’t find this conversation');
  }
  const all = { syncTimestamp: -1, timezoneOffset: 0, clubs: ['saltmarsh', 'support'] };
  expect(await ask('Tomasz Quill', 'syncConversations', all)).toEqual({ conversations: [] });

  const forged = { ...asked, conversationHash: 'guessed' };
  expect(await ask('Noor Haddad', 'getConversation', forged)).toContain('can’t find');
  pushed.length = 0;
  await ask('Noor Haddad', 'sendMessage', { ...said, ...key });
  const members = chat('Tour committee').members.map(({ userAccountId }) => userAccountId);
  expect(pushed.flatMap(({ userIds = [0] }) => userIds).sort()).toEqual(members.sort());
});

it('shows new members only later messages, and former members only earlier ones', async () => {
  const { ask, chat, world } = server();
  const { key } = chat('Tour committee');
  const id = (name: string) => world.personNamed(name).userAccountId;
  const texts = async (name: string) => {
    const request = { ...key, lastReceivedMessageId: -1 };
    const { conversationMessages } = await ask(name, 'syncConversationMessages', request);
    return conversationMessages.map(({ message }: { message: string }) => message);
  };
  await ask('Noor Haddad', 'conversationAddUser', { ...key, targetUserAccountId: id('Bo Li') });
  // Another member tries to add the same person.
  const again = await ask('Wren Ito', 'conversationAddUser', { ...key, targetUserAccountId: id('Bo Li') });
  expect(again).toContain('already');
  await ask('Noor Haddad', 'sendMessage', { ...said, ...key, message: 'Welcome' });
  expect(await texts('Bo Li')).toEqual(['Welcome']);
  await ask('Noor Haddad', 'conversationRemoveUser', { ...key, targetUserAccountId: id('Bo Li') });
  await ask('Noor Haddad', 'sendMessage', { ...said, ...key, message: 'He is gone' });
  expect(await texts('Bo Li')).toEqual(['Welcome']);
  expect(await ask('Bo Li', 'sendMessage', { ...said, ...key })).toContain('no longer');
  await ask('Noor Haddad', 'conversationAddUser', { ...key, targetUserAccountId: id('Bo Li') });
  await ask('Noor Haddad', 'sendMessage', { ...said, ...key, message: 'There he is' });
  expect(await texts('Bo Li')).toEqual(['Welcome', 'There he is']);
  const noor = world.membership('saltmarsh', id('Noor Haddad'))!;
  noor.waiting = { since: 0, teamId: 0, message: '' };
  expect(await ask('Noor Haddad', 'getConversation', key)).toContain('can’t find');
  noor.waiting = undefined;
  world.leaveClub('saltmarsh', id('Wren Ito'));
  expect(await ask('Wren Ito', 'sendMessage', { ...said, ...key })).toContain('no longer');
});

it('lets members forward a photo that they sent, and names the photo in the e-mail copy', async () => {
  const { ask, chat, world } = server();
  const photo = { mimeType: 'image/png', fileSize: 9, fileName: 'mud.png', objectData: {} };
  const { sketch, awsDirectoryKey } = await ask('Noor Haddad', 'setUpAwsSketch', photo);
  const named = { contentType: 'CustomPractice', contentId: sketch.customPracticeId };
  const send = (title: string, attachment: object) =>
    ask('Noor Haddad', 'sendMessage', {
      ...said,
      ...chat(title).key,
      attachments: [attachment],
      emailUserAccountIds: [world.personNamed('Wren Ito').userAccountId],
    });
  const externalFilePath = `${awsDirectoryKey}/mud.png`;
  storageOf(world).save(externalFilePath, photo.mimeType, Buffer.from('mud'));
  await send('Tour committee', { ...named, sketchData: { ...sketch, externalFilePath } });
  const { attachments } = await send('Quiz and curry night', named);
  expect(attachments).toMatchObject([named]);
  expect(world.outbox.letters.at(-1)?.text).toContain('- mud');
});

it('lets members send any club document that they may read, including one just uploaded', async () => {
  const { ask, chat, world } = server();
  const admin = 'Gwenllian Prys-Abercrombie';
  const folder = async (name: string, sessionFolderId = 0) => {
    const { docs } = await ask(admin, 'getFolder', { sessionFolderId });
    return docs.folders.find(({ folderName }: { folderName: string }) => folderName === name).sessionFolderId;
  };
  const send = async (name: string, title: string, contentId: number) => {
    const attachment = { contentType: 'SessionEntity', contentId };
    const answer = await ask(name, 'sendMessage', {
      ...said,
      ...chat(title).key,
      sentLocal: contentId,
      attachments: [attachment],
    });
    return answer.attachments?.[0]?.contentId ?? answer;
  };
  const sessionFolderId = await folder('Policies');
  const file = { mimeType: 'application/pdf', fileSize: 9, fileName: 'Tour.pdf', isClubDocs: true };
  const announced = { ...file, objectData: { sessionFolderId } };
  const { session, awsDirectoryKey } = await ask(admin, 'setupSessionUpload', announced);
  const { sessionEntityId } = session;
  storageOf(world).save(`${awsDirectoryKey}/Tour.pdf`, file.mimeType, 'Boots');
  const sessionData = { sessionEntityId, resourceLocation: `standard${awsDirectoryKey}/Tour.pdf` };
  await ask(admin, 'folderAttachments', { sessionFolderId, attachments: [{ sessionData }] });
  expect(await send(admin, 'Quiz and curry night', sessionEntityId)).toBe(sessionEntityId);
  expect(await send('Wren Ito', 'Tour committee', sessionEntityId)).toBe(sessionEntityId);

  const minutes = await folder('Minutes', await folder('Committee'));
  const { docs } = await ask(admin, 'getFolder', { sessionFolderId: minutes });
  expect(await send('Wren Ito', 'Tour committee', docs.sessions[0].sessionEntityId)).toContain('can’t open');
});

it('shows a deleted message only to its sender and the administrators', async () => {
  const { ask, chat, world } = server();
  const { key, messages } = chat('Quiz and curry night');
  const own = messages.find(
    ({ userAccountId }) => userAccountId === world.personNamed('Wren Ito').userAccountId,
  );
  const asked = { ...key, conversationMessageId: own?.conversationMessageId };
  expect(await ask('Noor Haddad', 'deleteMessage', asked)).toContain('your own');
  await ask('Wren Ito', 'deleteMessage', asked);
  const text = async (name: string) => (await ask(name, 'getConversationMessage', asked)).message;
  expect(await text('Noor Haddad')).toBe('');
  expect(await text('Wren Ito')).toBe(own?.message);
  expect(await text('Gwenllian Prys-Abercrombie')).toBe(own?.message);
});

it('lets the team’s coach delete a poll in its chat, which only the writer’s family can still read', async () => {
  const { ask, world } = server();
  const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 14 Herons')!;
  const isInTeam = ({ roles }: Member) => roles.some((role) => role.teamId === teamId);
  const teamIds = world
    .members('saltmarsh')
    .filter(isInTeam)
    .map(({ userAccountId }) => userAccountId);
  const labels = [{ contactLabelId: teamId }];
  const { record } = chatsOf(world).startChat('saltmarsh', teamIds, { conversationType: 'Group', labels });
  const { conversationId, conversationHash } = record;
  const key = { conversationId, conversationHash };
  const message = POLL_TIME_MESSAGE;
  const { conversationMessageId } = await ask('Carys Abara', 'sendMessage', { ...said, ...key, message });
  const pollAnswerOptions = ['Mei', 'Aisha'].map((answerText) => ({ answerText }));
  const { pollQuestion } = await ask('Carys Abara', 'savePoll', {
    attachToId: conversationMessageId,
    pollQuestion: { questionText: 'Who smells worst?', pollAnswerOptions, allowMultipleAnswers: false },
  });

  const asked = { ...key, conversationMessageId };
  expect(await ask('Harriet Marsh', 'deleteMessage', asked)).toContain('your own');
  await ask('Zac Rossi', 'deleteMessage', asked);
  /** Counts what somebody can read of the message and its poll. */
  const countVisibleParts = async (name: string) => {
    const { message: text } = await ask(name, 'getConversationMessage', asked);
    const { pollQuestion: visiblePoll } = await ask(name, 'pollById', pollQuestion);
    return [text, visiblePoll].filter(Boolean).length;
  };
  const readers = ['Zac Rossi', 'Carys Abara', 'Ade Abara', 'Mei Marsh', 'Harriet Marsh'];
  expect(await Promise.all(readers.map(countVisibleParts))).toEqual([2, 2, 2, 0, 0]);
});

it('shows only the sender of a broadcast who has read it', async () => {
  const { ask, world } = server();
  const admin = 'Gwenllian Prys-Abercrombie';
  const [wren, noor] = ['Wren Ito', 'Noor Haddad'].map((name) => world.personNamed(name).userAccountId);
  const sent = await ask(admin, 'sendMessageMkII', {
    ...said,
    message: 'The pitch is closed',
    conversationHash: 'broadcast',
    broadcast: true,
    userAccountIds: [wren, noor],
  });
  const theirs = chatsOf(world)
    .visibleTo(wren!)
    .find(({ messages }) => messages.at(-1)?.message === 'The pitch is closed')!;
  const { conversationMessageId, conversationId } = theirs.messages.at(-1)!;
  await ask('Wren Ito', 'viewedMessage', { conversationId, conversationMessageId });
  const { readers }: { readers: ConversationUser[] } = await ask(admin, 'getConversationMessage', sent);
  const seen = readers.filter(({ viewedId }) => viewedId >= sent.conversationMessageId);
  expect(readers.map(({ userAccountId }) => userAccountId).sort()).toEqual([wren, noor].sort());
  expect(seen.map(({ userAccountId }) => userAccountId)).toEqual([wren]);
  const asked = { conversationId, conversationMessageId };
  expect(await ask('Wren Ito', 'getConversationMessage', asked)).not.toHaveProperty('readers');
});

it('deletes a broadcast message for every recipient', async () => {
  const { ask, world } = server();
  const names = ['Wren Ito', 'Noor Haddad'];
  const sent = await ask('Gwenllian Prys-Abercrombie', 'sendMessageMkII', {
    ...said,
    message: 'You are all useless',
    conversationHash: 'broadcast',
    broadcast: true,
    userAccountIds: names.map((name) => world.personNamed(name).userAccountId),
  });
  const read = (name: string) => {
    const chats = chatsOf(world);
    const { userAccountId } = world.personNamed(name);
    return chats
      .visibleTo(userAccountId)
      .map((chat) => chats.show(chat, userAccountId).latestMessage?.message);
  };
  for (const name of names) {
    expect(read(name)).toContain('You are all useless');
  }
  await ask('Gwenllian Prys-Abercrombie', 'deleteMessage', sent);
  for (const name of names) {
    expect(read(name)).not.toContain('You are all useless');
  }
});

it('reports a conversation only to administrators who are not in it', async () => {
  const { ask, chat, world } = server();
  const { userAccountId } = world.personNamed('Gwenllian Prys-Abercrombie');
  const wish = { localId: 1, userAccountIds: [userAccountId], title: '', image: '' };
  const { conversationId } = await ask('Noor Haddad', 'createConversation', wish);
  const report = async (id: number) => {
    const before = world.outbox.letters.length;
    await ask('Noor Haddad', 'reportConversation', { conversationId: id, description: 'She insults me' });
    return world.outbox.letters.slice(before);
  };
  // Gwenllian is the only administrator, so the report about her goes to Brivel’s support.
  expect((await report(conversationId)).map(({ to }) => to)).toEqual(['support@club.example']);
  world.membership('saltmarsh', world.personNamed('Wren Ito').userAccountId)!.isAdministrator = true;
  const letters = await report(conversationId);
  expect(letters.map(({ to }) => to)).toContain('wren@club.example');
  expect(letters.map(({ to }) => to)).not.toContain(world.accounts.get(userAccountId)?.email);
  expect(letters[0]?.subject).toContain('“Gwenllian Prys-Abercrombie”');
  const tour = chat('Tour committee').key.conversationId;
  // Wren is in this group, and the complaint may be about her.
  const [letter, ...others] = await report(tour);
  expect(letter).toMatchObject({ to: 'gwenllian@club.example' });
  expect(letter?.subject).toContain('“Tour committee”');
  expect(others).toEqual([]);

  const { addressId } = world.membership('saltmarsh', world.personNamed('Wren Ito').userAccountId)!;
  const { addresses } = directoryOf(world);
  addresses.set(addressId, { ...addresses.get(addressId), clubAccesses: { roleRef: 'safeGuarding' } });
  const parents = chat('Under 12 Otters parents').key.conversationId;
  expect((await report(parents)).map(({ to }) => to)).toEqual(['wren@club.example']);
  // This complaint may be about the safeguarding officer.
  expect((await report(tour)).map(({ to }) => to)).toEqual(['gwenllian@club.example']);
  // Her husband isn’t in the chat, but she would decide about him.
  const coach = world.personNamed('Maëlle Kowalczyk').userAccountId;
  const withCoach = await ask('Noor Haddad', 'createConversation', { ...wish, userAccountIds: [coach] });
  expect((await report(withCoach.conversationId)).map(({ to }) => to)).toEqual(['wren@club.example']);
  const theirChild = world.membership('saltmarsh', world.personNamed('Imogen Park').userAccountId)!;
  theirChild.namedGuardianIds.push(coach, world.personNamed('Wren Ito').userAccountId);
  expect((await report(withCoach.conversationId)).map(({ to }) => to)).toEqual(['gwenllian@club.example']);
  world.personNamed('Wren Ito').lastActive = -1;
  expect((await report(parents)).map(({ to }) => to)).toEqual(['gwenllian@club.example']);
});

it('tells people who join a group nothing about the messages and polls from before', async () => {
  const { ask, world, pushed } = server();
  const [bo, wren] = ['Bo Li', 'Wren Ito'].map((name) => world.personNamed(name).userAccountId);
  const wish = {
    localId: 1,
    title: 'About Wren',
    image: '',
    conversationType: 'Group',
    userAccountIds: [bo],
  };
  const key = await ask('Noor Haddad', 'createConversation', wish);
  const poll = await ask('Noor Haddad', 'sendMessage', { ...said, ...key, message: POLL_TIME_MESSAGE });
  const { pollQuestion } = await ask('Noor Haddad', 'savePoll', {
    attachToId: poll.conversationMessageId,
    pollQuestion: {
      questionText: 'Should Wren go?',
      type: 'BASIC',
      pollAnswerOptions: ['Yes', 'No'].map((answerText) => ({ answerText })),
    },
  });
  await ask('Bo Li', 'conversationAddUser', { ...key, targetUserAccountId: wren });

  pushed.length = 0;
  const [{ pollAnswerOptionId, pollQuestionId }] = pollQuestion.pollAnswerOptions;
  const pollAnswer = { pollQuestionId, pollAnswerOptionId, userAccountId: bo, checked: true };
  await ask('Bo Li', 'answerPoll', { pollAnswer });
  await ask('Noor Haddad', 'deleteMessage', { ...key, ...poll });
  const readersOf = (method: string) =>
    pushed.filter((push) => push.method === method).flatMap(({ userIds }) => userIds);
  for (const method of ['answerPoll', 'sendMessage']) {
    expect(readersOf(method)).toContain(bo);
    expect(readersOf(method)).not.toContain(wren);
  }
});

it('lets only administrators who join a team after a report read and delete what was reported', async () => {
  const { ask, world } = server();
  const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 14 Herons')!;
  const idOf = (name: string) => world.personNamed(name).userAccountId;
  const chats = chatsOf(world);
  const chat = chats.startChat('saltmarsh', ['Zac Rossi', 'Ade Abara'].map(idOf), {
    conversationType: 'Group',
    labels: [{ contactLabelId: teamId }],
  });
  const { conversationId, conversationHash } = chat.record;
  const key = { conversationId, conversationHash };
  const sent = await ask('Zac Rossi', 'sendMessage', {
    ...said,
    ...key,
    message: 'We lost because of Benedict',
  });
  const asked = { ...key, conversationMessageId: sent.conversationMessageId };

  chats.addMember(chat, idOf('Bo Li'));
  const formerAdministrator = world.membership('saltmarsh', idOf('Wren Ito'))!;
  formerAdministrator.isAdministrator = true;
  world.membership('saltmarsh', idOf('Grace Park'))!.isAdministrator = true;
  await ask('Ade Abara', 'reportConversation', { conversationId, description: 'He insults my son' });
  formerAdministrator.isAdministrator = false;
  for (const name of ['Gwenllian Prys-Abercrombie', 'Wren Ito']) {
    chats.addMember(chat, idOf(name));
  }
  // Somebody who joins the team much later has another reason.
  chat.reportedAt.set(idOf('Ade Abara'), [Date.now() - 31 * DAY_MS]);
  chats.addMember(chat, idOf('Grace Park'));
  for (const name of ['Bo Li', 'Wren Ito', 'Grace Park']) {
    expect(await ask(name, 'getConversationMessage', asked)).toContain('can’t find');
  }
  await ask('Gwenllian Prys-Abercrombie', 'deleteMessage', asked);
  expect(chat.messages[0]?.deleted).toBeGreaterThan(0);
});

it('keeps messages readable for somebody who has reported them before they were deleted', async () => {
  const { ask, chat } = server();
  const { key } = chat('Tour committee');
  const insult = await ask('Wren Ito', 'sendMessageMkII', { ...said, ...key, message: 'You are useless' });
  const slip = await ask('Wren Ito', 'sendMessageMkII', { ...said, ...key, message: 'Sorry, wrong chat' });
  await ask('Wren Ito', 'deleteMessage', { ...key, ...slip });
  await new Promise((resolve) => setTimeout(resolve, 2));
  await ask('Noor Haddad', 'reportConversation', { ...key, description: 'She insults me' });
  await ask('Wren Ito', 'deleteMessage', { ...key, ...insult });

  const read = async (name: string, { conversationMessageId }: typeof insult) =>
    (await ask(name, 'getConversationMessage', { ...key, conversationMessageId })).message;
  expect(await read('Noor Haddad', insult)).toBe('You are useless');
  expect(await read('Noor Haddad', slip)).toBe('');
  expect(await read('Maëlle Kowalczyk', insult)).toBe('');
});

it('quotes in a report what somebody else had deleted before, because nobody can show it any more', async () => {
  const { ask, chat, world } = server();
  const { key } = chat('Tour committee');
  const say = async (name: string, message: string) => {
    const sent = await ask(name, 'sendMessageMkII', { ...said, ...key, message });
    await ask(name, 'deleteMessage', { ...key, ...sent });
  };
  await say('Wren Ito', 'Sami has stolen the boots');
  await say('Noor Haddad', 'You are lying');
  await new Promise((resolve) => setTimeout(resolve, 2));
  await ask('Noor Haddad', 'reportConversation', { ...key, description: 'Wren accuses my son' });
  const { text = '' } = world.outbox.letters.at(-1) ?? {};
  expect(text).toContain('“Sami has stolen the boots”');
  expect(text).not.toContain('You are lying');
});

it('shows whoever checks a report the group’s picture, which somebody may change at once', async () => {
  const { ask, chat, world } = server();
  const { key } = chat('Tour committee');
  const { record } = chatsOf(world).all.get(key.conversationId)!;
  const report = async (image: string) => {
    record.image = image;
    await ask('Noor Haddad', 'reportConversation', { ...key, description: 'They laugh at Ruby' });
    return world.outbox.letters.at(-1)?.text;
  };
  expect(await report('groupHTML')).not.toContain('picture');
  expect(await report('/media/chats/ruby.png')).toContain(`${world.origin}/media/chats/ruby.png`);
});

it('lets managers write to many people, and other members to their own teams or to one person', async () => {
  const { ask, world } = server();
  const ids = (...names: string[]) => names.map((name) => world.personNamed(name).userAccountId);
  const send = (name: string, userAccountIds: number[]) =>
    ask(name, 'sendMessageMkII', { ...said, conversationHash: 'broadcast', broadcast: true, userAccountIds });
  const many = ids('Noor Haddad', 'Wren Ito', 'Mateusz Łuczak');
  expect(await send('Jó Baptista', many)).toContain('Only managers');
  expect(await send('Jó Baptista', many.slice(0, 1))).toMatchObject({ sentLocal: 5 });
  expect(await send('Wren Ito', ids('Noor Haddad', 'Maëlle Kowalczyk'))).toMatchObject({ sentLocal: 5 });
  expect(await send('Maëlle Kowalczyk', many)).toMatchObject({ sentLocal: 5 });
  const copies = chatsOf(world)
    .visibleTo(many[2] as number)
    .flatMap(({ messages }) => messages);
  expect(copies.filter(({ broadcastMessage }) => broadcastMessage)).toHaveLength(1);
});

it('leaves a waiting message unread after a broadcast, and marks it as read after a reply', async () => {
  const { ask, world } = server();
  const [noor, wren, admin] = ['Noor Haddad', 'Wren Ito', 'Gwenllian Prys-Abercrombie'].map(
    (name) => world.personNamed(name).userAccountId,
  );
  const to = (...userAccountIds: (number | undefined)[]) => ({
    ...said,
    conversationHash: 'broadcast',
    broadcast: true,
    userAccountIds,
  });
  const { conversationId } = await ask('Noor Haddad', 'sendMessageMkII', to(admin));
  const state = async () => {
    const chat = await ask('Gwenllian Prys-Abercrombie', 'getConversation', { conversationId });
    return [chat.newMessages, chat.userConversationData.viewedId === chat.latestMessageId];
  };
  await ask('Gwenllian Prys-Abercrombie', 'sendMessageMkII', { ...to(noor, wren), sentLocal: 6 });
  expect(await state()).toEqual([1, false]);
  const { latestMessageId } = await ask('Gwenllian Prys-Abercrombie', 'getConversation', { conversationId });
  const seen = { conversationId, conversationMessageId: latestMessageId };
  await ask('Gwenllian Prys-Abercrombie', 'viewedMessage', seen);
  await ask('Gwenllian Prys-Abercrombie', 'sendMessage', { ...said, conversationId, sentLocal: 7 });
  expect(await state()).toEqual([0, true]);
});

it('tells all of a member’s devices what is read, and what is still unread after a delayed receipt', async () => {
  const { world, pushed, ask, chat } = server();
  const noor = 'Noor Haddad';
  const { key, messages } = chat('Women’s 2nds');
  const { conversationMessageId } = messages.at(-1)!;
  const count = async () => (await ask(noor, 'getConversation', key)).newMessages;
  const news = async (syncTimestamp: number) => {
    const asked = { syncTimestamp, timezoneOffset: 0, clubs: ['saltmarsh'] };
    const { conversations } = await ask(noor, 'syncConversations', asked);
    return conversations.map(({ title }: { title: string }) => title);
  };
  const sees = (waited = 0) => {
    const fields = { ...key, conversationMessageId, metadata: { uuid: crypto.randomUUID(), waited } };
    return ask(noor, 'viewedMessage', fields);
  };
  const start = Date.now();
  expect(await news(start)).toEqual([]);
  await ask('Maëlle Kowalczyk', 'sendMessage', { ...said, ...key });
  chatsOf(world).all.get(key.conversationId)!.editedAt = 0;
  pushed.length = 0;
  await sees();
  expect(await news(start)).toEqual(['Women’s 2nds']);
  expect(await count()).toBe(1);
  const told = pushed.filter(({ userIds }) => userIds?.includes(world.personNamed(noor).userAccountId));
  expect(told.at(-1)).toMatchObject({ data: { counted: { newMessages: 1 } } });

  const { latestMessageId } = await ask(noor, 'getConversation', key);
  await ask(noor, 'viewedMessage', { ...key, conversationMessageId: latestMessageId });
  await ask(noor, 'markUnread', key);
  for (const waited of [HOUR_MS, 30_000]) {
    await sees(waited);
    expect(await count()).toBe(1);
  }
  await sees();
  expect(await count()).toBe(0);
});

it('sends a broadcast to everyone else if a recipient has left or is still in the waiting room', async () => {
  const { world, ask } = server();
  const admin = 'Gwenllian Prys-Abercrombie';
  const [own, noor, wren] = [admin, 'Noor Haddad', 'Wren Ito'].map(
    (name) => world.personNamed(name).userAccountId,
  );
  const send = (name: string, ...userAccountIds: (number | undefined)[]) =>
    ask(name, 'sendMessageMkII', { ...said, conversationHash: 'broadcast', broadcast: true, userAccountIds });
  const stranger = 999_999;
  world.membership('saltmarsh', wren!)!.waiting = { since: 0, teamId: 0, message: '' };
  expect(await send(admin, noor, wren, stranger)).toMatchObject({ sentTo: 2, missed: 1 });
  // Other members are not told who is in the waiting room.
  expect(await send('Jó Baptista', wren)).toBe('None of these people are in the club any more');
  const group = { localId: 1, userAccountIds: [noor, stranger], title: 'Kit', image: '', labels: null };
  expect(await ask(admin, 'createConversation', group)).toHaveProperty('conversationId');
  // The list contains another person, so this is not a test message to oneself.
  expect(await send(admin, own, stranger)).toBe('None of these people are in the club any more');
});

it('writes only once to a parent who also gets the message for a child without an account', async () => {
  const { ask, world } = server();
  const [noor, sami, wren] = ['Noor Haddad', 'Sami Haddad', 'Wren Ito'].map(
    (name) => world.personNamed(name).userAccountId,
  );
  const reached = async (message: string, userAccountIds: (number | undefined)[]) => {
    const list = { conversationHash: 'broadcast', broadcast: true, userAccountIds };
    await ask('Gwenllian Prys-Abercrombie', 'sendMessageMkII', { ...said, message, ...list });
    const chats = chatsOf(world).visibleTo(noor!);
    return chats
      .filter(({ messages }) => messages.some((one) => one.message === message))
      .map(({ members }) => members.some(({ userAccountId }) => userAccountId === sami));
  };
  Object.assign(world.accounts.get(sami!)!, { email: '', mobiles: [] });
  expect(await reached('To all', [noor, sami, wren])).toEqual([false]);
  expect(await reached('To the children', [sami, wren])).toEqual([true]);
  Object.assign(world.accounts.get(sami!)!, { email: 'sami@club.example' });
  expect(await reached('To all again', [noor, sami, wren])).toEqual([true]);
});

describe('a child is never alone in a conversation', () => {
  const people = (world: World, id: number) =>
    (chatsOf(world).all.get(id)?.members ?? [])
      .filter(({ removedDateTimestamp }) => removedDateTimestamp === -1)
      .map(({ userAccountId }) => world.accounts.get(userAccountId)?.firstName)
      .sort();

  it('includes the child’s guardian for as long as the child is in the conversation', async () => {
    const { ask, world } = server();
    const [sami, noor] = ['Sami Haddad', 'Noor Haddad'].map((name) => world.personNamed(name).userAccountId);
    const wish = { localId: 1, userAccountIds: [sami], title: '', image: '', labels: null };
    const alone = await ask('Bo Li', 'createConversation', wish);
    expect(people(world, alone.conversationId)).toEqual(['Bo', 'Noor', 'Sami']);
    const { members } = chatsOf(world).all.get(alone.conversationId)!;
    expect(members.find(({ primaryUser }) => primaryUser)?.firstName).toBe('Sami');

    const group = { ...wish, conversationType: 'Group', title: 'Bibs' };
    const { conversationId } = await ask('Tomasz Quill', 'createConversation', group);
    const remove = (targetUserAccountId?: number) =>
      ask('Tomasz Quill', 'conversationRemoveUser', { conversationId, targetUserAccountId });
    expect(await remove(noor)).toContain('as long as the child');
    await remove(sami);
    await remove(noor);
    expect(people(world, conversationId)).toEqual(['Tomasz']);
  });

  it('but others see a chat only once somebody has written, and the club learns who reads along', async () => {
    const { ask, world } = server();
    const { userAccountId } = world.personNamed('Gwenllian Prys-Abercrombie');
    const wish = { localId: 1, userAccountIds: [userAccountId], title: '', image: '' };
    const { conversationId } = await ask('Sami Haddad', 'createConversation', wish);
    const all = { syncTimestamp: -1, clubs: ['saltmarsh'] };
    const isShownTo = async (name: string) => {
      const { conversations } = await ask(name, 'syncConversations', all);
      return conversations.some(
        (shown: { conversationId: number }) => shown.conversationId === conversationId,
      );
    };
    const whoSees = () => Promise.all(['Noor Haddad', 'Gwenllian Prys-Abercrombie'].map(isShownTo));
    expect(await whoSees()).toEqual([false, false]);
    expect(await ask('Noor Haddad', 'getConversation', { conversationId })).toContain('can’t find');
    await ask('Sami Haddad', 'sendMessage', { ...said, conversationId });
    expect(await whoSees()).toEqual([true, true]);

    await ask('Sami Haddad', 'reportConversation', { conversationId, description: 'Help' });
    expect(world.outbox.letters.at(-1)?.text).toContain('also reaches Noor Haddad');
  });

  it('until the child comes of age and continues the same conversation without the guardian', async () => {
    const { ask, world } = server();
    const [sami, seun] = ['Sami Haddad', 'Oluwaseun Adébáyò-Fairweather'].map((name) =>
      world.personNamed(name),
    );
    const wish = { localId: 1, userAccountIds: [seun!.userAccountId], title: '', image: '' };
    const own = await ask('Sami Haddad', 'createConversation', wish);
    expect(people(world, own.conversationId)).toContain('Noor');
    await ask('Sami Haddad', 'sendMessage', { ...said, ...own });
    const before = sami!.dob;
    sami!.dob = '01/02/2000';
    await ask('Sami Haddad', 'sendMessage', { ...said, ...own, message: 'Between us', sentLocal: 6 });
    expect(people(world, own.conversationId)).toEqual(['Oluwaseun', 'Sami']);
    const chats = chatsOf(world);
    const read = chats.visibility.messagesVisibleTo(
      chats.all.get(own.conversationId)!,
      world.personNamed('Noor Haddad').userAccountId,
    );
    expect(read.map(({ message }) => message)).toEqual(['Hello']);
    expect(await ask('Sami Haddad', 'createConversation', wish)).toMatchObject(own);

    // On the birthday the guardian leaves the conversation even if nobody writes.
    sami!.dob = before;
    await ask('Sami Haddad', 'sendMessage', { ...said, ...own, sentLocal: 7 });
    expect(people(world, own.conversationId)).toContain('Noor');
    sami!.dob = '01/02/2000';
    clockOf(world).advanceBy(HOUR_MS);
    expect(people(world, own.conversationId)).toEqual(['Oluwaseun', 'Sami']);
  });

  it('even in a club that someone created to write to the child', async () => {
    const { ask, world } = server();
    const [sami, wren] = ['Sami Haddad', 'Wren Ito'].map((name) => world.personNamed(name));
    world.clubs.set('trap', { ...world.clubs.get('tern')!, club: 'trap', addressBookId: 999 });
    world.joinClub('trap', wren!.userAccountId, { isAdministrator: true });
    world.joinClub('trap', sami!.userAccountId, { detailsTypedByClub: { ...sami!, dob: '' } });
    const wish = { club: 'trap', localId: 1, userAccountIds: [sami!.userAccountId], title: '', image: '' };
    const { conversationId } = await ask('Wren Ito', 'createConversation', wish);
    await ask('Wren Ito', 'sendMessage', { ...said, club: 'trap', conversationId });
    // Sami’s mother isn’t in that club, so she finds the conversation in the club where he plays.
    const all = { syncTimestamp: -1, clubs: ['saltmarsh'] };
    const { conversations } = await ask('Noor Haddad', 'syncConversations', all);
    const shown = conversations.find(
      (one: { conversationId: number }) => one.conversationId === conversationId,
    );
    expect(shown.addressBookId).toBe(world.clubs.get('saltmarsh')?.addressBookId);

    // A group can also consist of only two people, and the guardian may be named only by the child’s first club.
    delete sami!.parentIds;
    const group = { ...wish, localId: 2, conversationType: 'Group', title: 'Us' };
    const us = await ask('Wren Ito', 'createConversation', group);
    expect(people(world, us.conversationId)).toEqual(['Noor', 'Sami', 'Wren']);
  });

  it('and gets no more messages from someone who has left the club', async () => {
    const { ask, world } = server();
    const [sami, wren] = ['Sami Haddad', 'Wren Ito'].map((name) => world.personNamed(name).userAccountId);
    const write = async (to?: number) => {
      const wish = { localId: 1, userAccountIds: [to], title: '', image: '' };
      return ask('Tomasz Quill', 'createConversation', wish);
    };
    const [child, adult] = [await write(sami), await write(wren)];
    await ask('Tomasz Quill', 'sendMessage', { ...said, ...child });
    world.leaveClub('saltmarsh', world.personNamed('Tomasz Quill').userAccountId);
    expect(await ask('Tomasz Quill', 'sendMessage', { ...said, ...child })).toContain('no longer');
    expect(await ask('Tomasz Quill', 'sendMessage', { ...said, ...adult })).toMatchObject({ sentLocal: 5 });

    // If they come back, they get what the family writes in the old chat.
    expect(people(world, child.conversationId)).toEqual(['Noor', 'Sami']);
    world.joinClub('saltmarsh', world.personNamed('Tomasz Quill').userAccountId);
    await ask('Noor Haddad', 'sendMessage', { ...said, ...child });
    expect(people(world, child.conversationId)).toEqual(['Noor', 'Sami', 'Tomasz']);
  });

  it('and still gets the coach’s messages after blocking a parent', async () => {
    const { ask, world } = server();
    const [sami, noor] = ['Sami Haddad', 'Noor Haddad'].map((name) => world.personNamed(name));
    const wish = { localId: 1, userAccountIds: [sami!.userAccountId], title: '', image: '' };
    const { conversationId } = await ask('Tomasz Quill', 'createConversation', wish);
    await ask('Tomasz Quill', 'sendMessage', { ...said, conversationId });
    const contactsFilter = { blockedUserAccountIds: [noor!.userAccountId] };
    Object.assign(sami!, { brivelSettings: { ...sami!.brivelSettings, contactsFilter } });
    const { conversations } = await ask('Sami Haddad', 'syncConversations', {
      syncTimestamp: -1,
      clubs: ['saltmarsh'],
    });
    expect(conversations).toContainEqual(expect.objectContaining({ conversationId }));
  });
});

it('includes all members of a team in its conversation, and the guardian of each child', async () => {
  const { ask, world } = server();
  const [coach, administrator] = ['Oluwaseun Adébáyò-Fairweather', 'Gwenllian Prys-Abercrombie'] as const;
  const [sami, noor] = ['Sami Haddad', 'Noor Haddad'].map((name) => world.personNamed(name).userAccountId);
  const place = world.membership('saltmarsh', sami!)!.roles[0]!;
  const wish = { localId: 1, userAccountIds: [], title: 'Our team', image: '', conversationType: 'Group' };
  const team = await ask(coach, 'createConversation', { ...wish, contactLabelIds: [place.teamId] });
  const sectionId = world.teams.get(place.teamId)!.parentId;
  const section = await ask(administrator, 'createConversation', { ...wish, contactLabelIds: [sectionId] });
  const write = () => ask('Bo Li', 'createConversation', { localId: 2, userAccountIds: [sami], title: '' });
  const alone = await write();
  const family = ({ conversationId }: { conversationId: number }) =>
    chatsOf(world)
      .all.get(conversationId)!
      .members.filter(({ removedDateTimestamp }) => removedDateTimestamp === -1)
      .map(({ userAccountId }) => userAccountId)
      .filter((id) => [sami, noor].includes(id));
  expect([team, section, alone].map((chat) => family(chat).length)).toEqual([2, 2, 2]);

  await ask(coach, 'unLabelUser', { addressLabelId: place.addressLabelId });
  expect([family(team), family(section)]).toEqual([[], []]);
  const again = {
    targetUserId: sami,
    contactLabelId: place.teamId,
    clubRoleId: 1,
    conversationMessageId: -1,
  };
  await ask(coach, 'labelUser', again);
  expect([family(team).length, family(section).length]).toEqual([2, 2]);
  await ask(administrator, 'deleteUserRelation', { guardianUserId: noor, dependantUserId: sami });
  expect([family(team), family(alone)]).toEqual([[sami], [sami]]);
  // The two continue the same conversation.
  expect(await write()).toEqual(alone);
  expect(family(alone)).toEqual([sami]);
});

it('e-mails only the chosen guardian, and nobody if the guardian has no address', async () => {
  const { ask, world } = server();
  const noor = world.personNamed('Noor Haddad');
  const { email } = noor;
  const dataMap = { subject: 'Boots', html: 'Two pairs', text: 'Two pairs', links: [] };
  const write = (fields: object) =>
    ask('Oluwaseun Adébáyò-Fairweather', 'cmSmartEmail', { templateId: 'mail', dataMap, ...fields });
  expect(await write({ email, targetUserAccountId: noor.userAccountId })).toEqual({});
  noor.email = '';
  expect(await write({ email: '', targetUserAccountId: noor.userAccountId })).toBe(
    'Noor has no email address',
  );
  expect(await write({ email: '' })).toContain('only to members');
  expect(world.outbox.letters.map(({ to }) => to)).toEqual([email]);
});

it('removes a parent whom the club deletes from the groups of their child', async () => {
  const { ask, world } = server();
  const [finn, saoirse] = ['Finn Walsh', 'Saoirse Walsh'].map(
    (name) => world.personNamed(name).userAccountId,
  );
  const contactLabelIds = [world.membership('saltmarsh', finn!)!.roles[0]!.teamId];
  const wish = { localId: 1, userAccountIds: [], title: 'Our team', image: '', conversationType: 'Group' };
  const { conversationId } = await ask('Gwenllian Prys-Abercrombie', 'createConversation', {
    ...wish,
    contactLabelIds,
  });
  await ask('Gwenllian Prys-Abercrombie', 'deleteContact', { targetUserAccountId: saoirse! });
  const { members } = chatsOf(world).all.get(conversationId)!;
  const left = members.filter(({ removedDateTimestamp }) => removedDateTimestamp > 0);
  expect(left.map(({ userAccountId }) => userAccountId)).toEqual([saoirse]);
});

it('keeps a team’s conversation in step with the team’s name, its coaches and its end', async () => {
  const { ask, chat, world } = server();
  const administrator = 'Gwenllian Prys-Abercrombie';
  const { key, record } = chat('Women’s 2nds');
  const contactLabelId = record.labels![0]!.contactLabelId;
  const isIn = (name: string) => {
    const { userAccountId } = world.personNamed(name);
    return chat('Women’s 3rds').members.find((one) => one.userAccountId === userAccountId)
      ?.removedDateTimestamp;
  };
  await ask(administrator, 'saveUpdateContactLabel', { contactLabelId, name: 'Women’s 3rds' });
  expect(isIn('Maëlle Kowalczyk')).toBe(-1);

  const coach = world.personNamed('Maëlle Kowalczyk').userAccountId;
  expect(record.creatorId).toBe(coach);
  const place = world.membership('saltmarsh', coach)!.roles.find(({ teamId }) => teamId === contactLabelId)!;
  await ask(administrator, 'unLabelUser', { addressLabelId: place.addressLabelId });
  expect(isIn('Maëlle Kowalczyk')).toBeGreaterThan(0);

  const wren = { ...key, targetUserAccountId: world.personNamed('Wren Ito').userAccountId };
  expect(await ask('Wren Ito', 'conversationRemoveUser', wren)).toContain('Nobody can leave');
  await ask(administrator, 'deleteContactLabel', { contactLabelId });
  await ask('Wren Ito', 'conversationRemoveUser', wren);
  expect([isIn('Noor Haddad'), isIn('Wren Ito')]).toEqual([-1, expect.any(Number)]);
  expect(isIn('Wren Ito')).toBeGreaterThan(0);
});

it('lets readers of the club’s news leave the conversation, but change nothing else', async () => {
  const { ask, chat, world } = server();
  const { key, record } = chat('Club news');
  const targetUserAccountId = record.creatorId;
  const wish = { ...key, title: 'Laila’s news', description: '' };
  const refusal = 'Only the sender of this broadcast can change it';
  expect(await ask('Noor Haddad', 'updateConversation', wish)).toBe(refusal);
  expect(await ask('Noor Haddad', 'conversationRemoveUser', { ...key, targetUserAccountId })).toBe(refusal);
  const tomasz = { ...key, targetUserAccountId: world.personNamed('Tomasz Quill').userAccountId };
  expect(await ask('Noor Haddad', 'conversationAddUser', tomasz)).toBe(refusal);

  const noor = { ...key, targetUserAccountId: world.personNamed('Noor Haddad').userAccountId };
  await ask('Noor Haddad', 'conversationRemoveUser', noor);
  const goodbye = { ...said, ...key, message: ChatStatusMessage.leftTheGroup, statusMessage: true };
  expect(await ask('Noor Haddad', 'sendMessage', goodbye)).toMatchObject({
    conversationId: key.conversationId,
  });
  expect(await ask('Noor Haddad', 'sendMessage', { ...said, ...key })).toContain('no longer');
  await ask('Gwenllian Prys-Abercrombie', 'updateConversation', wish);
  expect(record.title).toBe('Laila’s news');
});

it('hides a group’s later title and members from people who have left the group', async () => {
  const { ask, chat, world } = server();
  const { key } = chat('Tour committee');
  const wren = world.personNamed('Wren Ito').userAccountId;
  await ask('Noor Haddad', 'conversationRemoveUser', { ...key, targetUserAccountId: wren });
  await ask('Noor Haddad', 'updateConversation', { ...key, title: 'Wren’s surprise party', description: '' });
  const bo = world.personNamed('Bo Li').userAccountId;
  await ask('Noor Haddad', 'conversationAddUser', { ...key, targetUserAccountId: bo });
  const { title, conversationUsers } = await ask('Wren Ito', 'getConversation', key);
  expect(title).toBe('Tour committee');
  expect(
    conversationUsers.map(({ userAccountId }: { userAccountId: number }) => userAccountId),
  ).not.toContain(bo);
});

it('tells people who were removed from a group, but not those who leave it', async () => {
  const { ask, chat, world } = server();
  const { key } = chat('Tour committee');
  const newsAfterRemoval = async (remover: string, removed: string) => {
    const targetUserAccountId = world.personNamed(removed).userAccountId;
    await ask(remover, 'conversationRemoveUser', { ...key, targetUserAccountId });
    const news = notificationsOf(world).visibleFor(targetUserAccountId);
    return news.filter(({ directMessage }) => directMessage?.message.includes('“Tour committee”'));
  };
  const [notification, ...others] = await newsAfterRemoval('Noor Haddad', 'Wren Ito');
  expect(others).toEqual([]);
  expect(notification?.directMessage?.message).toContain('removed you');
  expect(JSON.stringify(notification)).not.toContain(String(world.personNamed('Noor Haddad').userAccountId));
  expect(await newsAfterRemoval('Noor Haddad', 'Noor Haddad')).toEqual([]);
});

it('creates the demo conversations even if a founder has left before the first request', async () => {
  const { ask, world } = server();
  for (const name of ['Gwenllian Prys-Abercrombie', 'Wren Ito']) {
    world.leaveClub('saltmarsh', world.personNamed(name).userAccountId);
  }
  const { conversations } = await ask('Noor Haddad', 'syncConversations', {
    syncTimestamp: -1,
    clubs: ['saltmarsh'],
  });
  expect(conversations.length).toBeGreaterThan(1);
});

it('lets only the team of a match and its managers start the match’s conversation', async () => {
  const { ask, world } = server();
  const otters = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
  const match = [...calendarOf(world, 'saltmarsh').events.values()].find(
    ({ contactLabelIds, eventType }) => contactLabelIds.includes(otters.teamId) && eventType === 'Fixture',
  )!;
  const wish = { localId: 1, userAccountIds: [], title: 'Saturday', conversationType: 'SelectedTeam' };
  const asked = { ...wish, eventFixtureId: match.eventFixtureId };
  expect(await ask('Tomasz Quill', 'createConversation', asked)).toContain('Only the team');
  const coach = 'Oluwaseun Adébáyò-Fairweather';
  const { conversationId } = await ask(coach, 'createConversation', asked);
  // A player who is selected later joins the conversation together with their guardian.
  const sami = world.personNamed('Sami Haddad').userAccountId;
  const pick = { eventFixtureId: match.eventFixtureId, targetUserAccountId: sami };
  await ask(coach, 'dropFromEvent', pick);
  const { members } = chatsOf(world).all.get(conversationId)!;
  members.splice(0);
  await ask(coach, 'selectForEvent', pick);
  expect(members.map(({ firstName }) => firstName)).toEqual(['Sami', 'Noor']);
  // Managers of the team can open the conversation. Other members can’t.
  expect(await ask('Bo Li', 'getConversation', { conversationId })).toContain('can’t find');
  expect(await ask(coach, 'getConversation', { conversationId })).toMatchObject({ conversationId });
});

it('removes a player who is dropped from a match from its conversation, together with their guardian', async () => {
  const { ask, world } = server();
  const otters = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
  const { eventFixtureId } = [...calendarOf(world, 'saltmarsh').events.values()].find(
    (event) =>
      event.contactLabelIds.includes(otters.teamId) && event.eventType === 'Fixture' && isUpcoming(event),
  )!;
  const coach = 'Oluwaseun Adébáyò-Fairweather';
  const pick = (name: string) => ({
    eventFixtureId,
    targetUserAccountId: world.personNamed(name).userAccountId,
  });
  await ask(coach, 'selectForEvent', pick('Sami Haddad'));
  const wish = { localId: 1, userAccountIds: [], title: '', conversationType: 'SelectedTeam' };
  const { conversationId } = await ask(coach, 'createConversation', { ...wish, eventFixtureId });
  const { members } = chatsOf(world).all.get(conversationId)!;
  const isIn = () =>
    ['Sami', 'Noor', 'Oluwaseun'].map((name) =>
      members.some((one) => one.firstName === name && one.removedDateTimestamp === -1),
    );
  expect(isIn()).toEqual([true, true, true]);
  await ask(coach, 'dropFromEvent', pick('Sami Haddad'));
  expect(isIn()).toEqual([false, false, true]);
  await ask(coach, 'selectForEvent', pick('Sami Haddad'));
  expect(isIn()).toEqual([true, true, true]);
  await ask(coach, 'removeEventFixtureUser', pick('Sami Haddad'));
  expect(isIn()).toEqual([false, false, true]);

  // A coach who leaves the team and comes back also returns to the conversation.
  const { userAccountId } = world.personNamed(coach);
  const place = world
    .membership('saltmarsh', userAccountId)!
    .roles.find(({ teamId }) => teamId === otters.teamId)!;
  await ask('Gwenllian Prys-Abercrombie', 'unLabelUser', { addressLabelId: place.addressLabelId });
  expect(isIn()).toEqual([false, false, false]);
  const { clubRoleId } = directoryOf(world)
    .roles.get('saltmarsh')!
    .find(({ name }) => name === place.name)!;
  const back = { targetUserId: userAccountId, contactLabelId: otters.teamId, clubRoleId };
  await ask('Gwenllian Prys-Abercrombie', 'labelUser', { ...back, conversationMessageId: -1 });
  expect(isIn()).toEqual([false, false, true]);
});

it('lets members answer only the polls in their own conversations', async () => {
  const { ask, world } = server();
  const [pollQuestionId] = chatsOf(world).polls.keys();
  const resourceTags = [{ targetType: 'POLL_QUESTION', targetId: pollQuestionId }];
  const wish = {
    localId: 1,
    userAccountIds: [world.personNamed('Bo Li').userAccountId],
    title: '',
    image: '',
  };
  const own = await ask('Tomasz Quill', 'createConversation', wish);
  await ask('Tomasz Quill', 'sendMessage', { ...said, ...own, resourceTags });
  expect(await ask('Tomasz Quill', 'pollById', { pollQuestionId })).toContain('can’t find');
});

it('keeps the newer answer to a poll if an older one arrives late from a phone without a connection', async () => {
  const { ask, world } = server();
  const [poll] = chatsOf(world).polls.values();
  const { pollQuestionId, pollAnswerOptions, pollAnswers } = poll!;
  const { userAccountId } = world.personNamed('Noor Haddad');
  const [one, other] = pollAnswerOptions.map(({ pollAnswerOptionId }) => pollAnswerOptionId);
  const say = (pollAnswerOptionId: number, waited = 0) => {
    const answer = { pollAnswerId: -1, pollQuestionId, pollAnswerOptionId, answeredById: userAccountId };
    const pollAnswer = { ...answer, userAccountId, edited: 1, checked: true };
    const metadata = { uuid: crypto.randomUUID(), waited };
    return ask('Noor Haddad', 'answerPoll', { pollAnswer, metadata });
  };
  await say(other!);
  await say(one!, 600_000);
  const now = chatsOf(world).polls.get(pollQuestionId)!.pollAnswers;
  expect(now).toHaveLength(pollAnswers.length);
  expect(now.find((answer) => answer.userAccountId === userAccountId)?.pollAnswerOptionId).toBe(other);
});

it('keeps a message to some members out of the club’s news, and e-mails a child’s copy to the guardian', async () => {
  const { ask, world } = server();
  const ids = ['Wren Ito', 'Sami Haddad'].map((name) => world.personNamed(name).userAccountId);
  const to = {
    ...said,
    message: 'For you two\nAnd nobody else',
    conversationHash: 'broadcast',
    broadcast: true,
  };
  const list = { userAccountIds: ids, listName: 'Helpers', copyViaEmail: true };
  const [team, other] = world.teamsOf('saltmarsh').map(({ teamId }) => teamId);
  const { conversationId } = await ask('Gwenllian Prys-Abercrombie', 'sendMessageMkII', {
    ...to,
    ...list,
    linkedTeamIds: [team, 987_654],
  });
  await ask('Gwenllian Prys-Abercrombie', 'sendMessageMkII', {
    ...to,
    ...list,
    copyViaEmail: false,
    linkedTeamIds: [other],
    chosenIds: [ids[0]],
  });
  const { record, members } = chatsOf(world).all.get(conversationId) ?? { members: [] };
  expect([record?.title, members.length]).toEqual(['Helpers', 1]);
  expect([...(record?.sentTo ?? [])].sort()).toEqual([...ids].sort());
  // Only teams of this club count, and the list includes the teams of all earlier messages.
  expect(record?.linkedTeams?.map(({ contactLabelId }) => contactLabelId)).toEqual([team, other]);
  // The next message also goes to members who join the team in the meantime.
  expect(record?.chosen).toEqual({ teamIds: [other], memberIds: [ids[0]] });
  const again = await ask('Gwenllian Prys-Abercrombie', 'sendMessageMkII', { ...to, userAccountIds: ids });
  expect(chatsOf(world).all.get(again.conversationId)?.members).toHaveLength(1);
  const mails = world.outbox.letters.filter(({ text }) => text.includes('For you two'));
  expect(mails[0]?.text).toMatch(/^For you two\nAnd nobody else$/m);
  expect(mails.map(({ to: address }) => address).sort()).toEqual(['noor@club.example', 'wren@club.example']);
  // Each e-mail links to the conversation in which its reader can answer.
  for (const { to: address, text } of mails) {
    const chat = chatsOf(world).all.get(Number(/\/app\/chats\/open\/(\d+)$/.exec(text)?.[1]));
    const readers = chat?.members.map(({ userAccountId }) => world.accounts.get(userAccountId)?.email);
    expect(readers).toEqual(expect.arrayContaining([address, 'gwenllian@club.example']));
  }
});

it('delivers nothing from a blocked member, neither by e-mail nor in a group of only the two', async () => {
  const { ask, world } = server();
  const [noor, wren, maelle] = ['Noor Haddad', 'Wren Ito', 'Maëlle Kowalczyk'].map(
    (name) => world.personNamed(name).userAccountId,
  );
  const group = async (title: string, ...userAccountIds: (number | undefined)[]) => {
    const wish = { localId: 1, title, image: '', labels: null, conversationType: 'Group', userAccountIds };
    return (await ask('Maëlle Kowalczyk', 'createConversation', wish)).conversationId as number;
  };
  const groups = [await group('You and me', noor), await group('All of us', noor, wren)];
  const account = world.accounts.get(noor!)!;
  account.brivelSettings = { contactsFilter: { blockedUserAccountIds: [maelle!] } as never };
  const shown = chatsOf(world)
    .visibleTo(noor!)
    .map(({ record }) => record.conversationId);
  expect(groups.map((id) => shown.includes(id))).toEqual([false, true]);

  const to = { conversationHash: 'broadcast', broadcast: true, userAccountIds: [noor, wren] };
  await ask('Maëlle Kowalczyk', 'sendMessageMkII', { ...said, ...to, copyViaEmail: true });
  expect(world.outbox.letters.map((letter) => letter.to)).toEqual(['wren@club.example']);
});

it('keeps a test message to oneself separate from real messages, and e-mails a copy', async () => {
  const { ask, world } = server();
  const { userAccountId } = world.personNamed('Gwenllian Prys-Abercrombie');
  const wren = world.personNamed('Wren Ito').userAccountId;
  const noor = world.personNamed('Noor Haddad').userAccountId;
  const send = (message: string, userAccountIds: number[], list = {}) =>
    ask('Gwenllian Prys-Abercrombie', 'sendMessageMkII', {
      ...said,
      message,
      conversationHash: 'broadcast',
      broadcast: true,
      userAccountIds,
      ...list,
    });
  const test = await send('Does this look right?', [userAccountId], { copyViaEmail: true });
  const real = await send('Kit is here', [wren, noor]);
  const helpers = await send('Thank you', [wren, noor], { listName: 'Helpers' });
  const later = await send('Kit is gone', [wren, noor]);
  expect(new Set([test, real, helpers].map(({ conversationId }) => conversationId)).size).toBe(3);
  expect(later.conversationId).toBe(real.conversationId);
  const { conversationHash } = chatsOf(world).all.get(helpers.conversationId)!.record;
  const added = { conversationId: helpers.conversationId, conversationHash, targetUserAccountId: wren };
  expect(await ask('Gwenllian Prys-Abercrombie', 'conversationAddUser', added)).toContain('Nobody can');
  const { members, messages } = chatsOf(world).all.get(test.conversationId) ?? {};
  expect(members?.map(({ userAccountId: id }) => id)).toEqual([userAccountId]);
  expect(messages?.map(({ message }) => message)).toEqual(['Does this look right?']);
  const mails = world.outbox.letters.filter(({ text }) => text.includes('look right'));
  expect(mails.map(({ to }) => to)).toEqual([world.accounts.get(userAccountId)?.email]);
});

it('saves a message only once if a device sends it again after a restart of the server', async () => {
  const { world, ask, chat } = server();
  const { key } = chat('Tour committee');
  const written = { ...said, ...key, sentLocal: 77 };
  const first = await ask('Noor Haddad', 'sendMessageMkII', written);
  const { userAccountId } = world.personNamed('Noor Haddad');
  const anew = await new RequestDispatcher(world).answer(
    { ...completeRequest('sendMessageMkII', written), method: 'sendMessageMkII', club: 'saltmarsh' },
    { userId: userAccountId },
  );
  expect(JSON.parse(anew ?? '{}').responseData).toEqual(first);
  expect(chat('Tour committee').messages.filter(({ sentLocal }) => sentLocal === 77)).toHaveLength(1);
});

it('lets the support team write to several people who contacted it, and to nobody else', async () => {
  const { world, chat } = server();
  const asSupport = async (userAccountIds: number[]) => {
    const fields = { ...said, broadcast: true, userAccountIds, conversationHash: 'broadcast' };
    const answer = await new RequestDispatcher(world).answer(
      { ...completeRequest('sendMessageMkII', fields), method: 'sendMessageMkII', club: 'support' },
      { userId: 1 },
    );
    return JSON.parse(answer ?? '{}').responseType;
  };
  const asked = [...chatsOf(world).all.values()].filter(
    ({ club, record }) => club === 'support' && record.conversationType === 'Standard',
  );
  const ids = asked.flatMap(({ members }) => members.map((one) => one.userAccountId)).filter((id) => id > 1);
  expect(ids.length).toBeGreaterThan(1);
  expect(await asSupport(ids)).toBe('success');
  for (const { messages } of asked) {
    expect(messages.at(-1)?.message).toBe(said.message);
  }
  const stranger = chat('Tour committee').members.find((one) => !ids.includes(one.userAccountId));
  expect(await asSupport([stranger?.userAccountId ?? 0])).toBe('error');
});

it('accepts a status message in a conversation only if the event really happened', async () => {
  const { ask, world } = server();
  const ids = ['Bo Li', 'Wren Ito'].map((name) => world.personNamed(name).userAccountId);
  const wish = { localId: 1, userAccountIds: ids, title: 'Bibs', image: '', conversationType: 'Group' };
  const key = await ask('Tomasz Quill', 'createConversation', wish);
  const says = async (message: string) => {
    const line = { ...said, ...key, message, statusMessage: true, sentLocal: Math.random() };
    return (await ask('Tomasz Quill', 'sendMessageMkII', line)) !== 'This didn’t happen in this conversation';
  };
  const lines = ['Bo stole it', 'ejectedFromTheGroup Bo', 'changeGroupTitle Cups', 'leftTheGroup'];
  for (const line of lines) {
    expect(`${line} ${await says(line)}`).toBe(`${line} false`);
  }
  await ask('Tomasz Quill', 'conversationRemoveUser', { ...key, targetUserAccountId: ids[0] });
  await ask('Tomasz Quill', 'updateConversation', { ...key, title: 'Cups', description: '' });
  for (const line of ['createdGroupChat', 'addUserToGroup Wren', ...lines.slice(1, 3)]) {
    expect(`${line} ${await says(line)}`).toBe(`${line} true`);
  }
});
