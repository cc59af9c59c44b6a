/*
 * Follows uploaded photos and documents through posts, messages and folders, and checks who can
 * still open them after something is deleted. Each test builds a new world, sends requests in the
 * name of its people, and then either looks for a path in the storage or reads the messages that
 * the server returns. The old address has to stop working once nothing shows the file, while a
 * deleted message keeps its photo at a new one.
 */
import type { Conversation } from '@common/wire/chats';
import type { Method, Request } from '@common/wire/wire';
import { expect, it } from 'vitest';
import { chatsOf } from '../chats/state';
import { requestSender } from '../testing/asking';
import { completeRequest } from '../testing/whole';
import { World } from '../world';
import { storageOf } from './storage';

const administrator = 'Gwenllian Prys-Abercrombie';
const mother = 'Noor Haddad';

/**
 * Every call creates a world of its own, so what one test deletes is not missing in another. The
 * returned helpers all work on that world.
 */
function setUp() {
  const world = new World();
  const send = requestSender(world);
  const ask = <M extends Method>(name: string, method: M, fields: object) =>
    send(name, method, completeRequest(method, fields) as Request<M>);
  // Looks in the storage itself instead of sending a request, so the result doesn’t depend on who
  // is asking.
  const canOpen = (path = '') => !!storageOf(world).find(path);
  const chatKey = (title: string) => {
    // The title has to belong to a chat that the new world already contains. With an unknown
    // title, the destructuring throws an error.
    const { record } = [...chatsOf(world).all.values()].find((chat) => chat.record.title === title)!;
    const { conversationId, conversationHash } = record as Conversation;
    return { conversationId, conversationHash };
  };
  /** Uploads a photo, and returns it as an attachment. */
  const upload = async (sender = mother) => {
    const photo = { mimeType: 'image/png', fileSize: 9, fileName: 'mud.png' };
    const { sketch, awsDirectoryKey } = await ask(sender, 'setUpAwsSketch', photo);
    const externalFilePath = `${awsDirectoryKey}/mud.png`;
    // Saves the content directly in the place of a browser’s upload. The path has to be the same
    // one that the next request records, because `canOpen` looks for it later.
    storageOf(world).save(externalFilePath, photo.mimeType, Buffer.from('mud'));
    const file = { customPracticeId: sketch!.customPracticeId, externalFilePath, title: 'mud' };
    await ask(sender, 'sketchSaveExternalFilePath', file);
    const { customPracticeId: contentId } = file;
    const sketchData = { ...file, mimeType: photo.mimeType };
    return { contentType: 'CustomPractice', contentId, sketchData } as const;
  };
  // The result contains the keys of both the chat and the message, so tests can pass it to
  // `deleteMessage` as it is.
  const write = async (title: string, attachment: object) => {
    const message = { ...chatKey(title), message: 'Look!', attachments: [attachment] };
    const { conversationMessageId } = await ask(mother, 'sendMessage', message);
    return { ...chatKey(title), conversationMessageId };
  };
  const post = async (customPracticeId: number) => {
    const postItems = [{ caption: 'Look!', customPracticeId, link: '' }];
    const { newsfeedPost } = await ask(mother, 'createNewsfeedPost', { postItems });
    return { newsfeedPostId: newsfeedPost.newsfeedPostId };
  };
  return { world, ask, canOpen, upload, write, post };
}

it('deletes a photo with its post, unless a message still shows it', async () => {
  const { ask, canOpen, upload, write, post } = setUp();
  const photo = await upload();
  const path = photo.sketchData.externalFilePath;
  const message = await write('Tour committee', photo);
  // The post is created and deleted in one step, so the message is the only thing left that shows
  // the photo.
  await ask(mother, 'deleteNewsfeedPost', await post(photo.contentId));
  expect(canOpen(path)).toBe(true);

  const laterPost = await post(photo.contentId);
  await ask(mother, 'deleteMessage', message);
  // Now it’s the other way round: the message is gone, but the second post still needs the old
  // address.
  expect(canOpen(path)).toBe(true);

  await ask(mother, 'deleteNewsfeedPost', laterPost);
  // The photo was also in a deleted message, so its files are moved rather than removed. Either
  // way, the old address must stop working.
  expect(canOpen(path)).toBe(false);
});

it('shows the photo of a deleted message at a new address, and only to people who may read the message', async () => {
  const { ask, canOpen, upload, write } = setUp();
  const photo = await upload();
  const path = photo.sketchData.externalFilePath;
  const message = await write('Tour committee', photo);
  const { contentType, contentId } = photo;
  // Forwards the photo with its type and id alone, without an address. Both messages therefore
  // refer to the same upload, and deleting the first one must not move the files yet.
  const forwardedMessage = await write('Quiz and curry night', { contentType, contentId });
  await ask(mother, 'deleteMessage', message);
  expect(canOpen(path)).toBe(true);

  // The last visible use disappears here, so the files move during this request, and its answer
  // already has to contain the new address.
  const { conversationMessage } = await ask(mother, 'deleteMessage', forwardedMessage);
  const newPath = conversationMessage.attachments[0]?.sketchData?.externalFilePath;
  expect(canOpen(path)).toBe(false);
  expect(canOpen(newPath)).toBe(true);
});

it('keeps the photo of a deleted message for guardians if a post with it is deleted later', async () => {
  const { ask, canOpen, upload, write, post } = setUp();
  const photo = await upload();
  const message = await write('Tour committee', photo);
  const postWithPhoto = await post(photo.contentId);
  await ask(mother, 'deleteMessage', message);
  // Times are in whole milliseconds. The pause puts the deletion of the message before
  // `syncTimestamp`, so the message can only be returned below because its photo has moved
  // afterwards.
  await new Promise((resolve) => setTimeout(resolve, 2));
  const syncTimestamp = Date.now();
  await ask(mother, 'deleteNewsfeedPost', postWithPhoto);

  const { conversationMessages } = await ask(mother, 'syncConversationMessages', {
    ...message,
    syncTimestamp,
  });
  expect(canOpen(photo.sketchData.externalFilePath)).toBe(false);
  expect(canOpen(conversationMessages[0]?.attachments[0]?.sketchData?.externalFilePath)).toBe(true);
});

it('also takes a child’s photo out of the chats to which somebody has passed it on', async () => {
  const { world, ask, upload } = setUp();
  const photo = await upload('Dafne Davies');
  // Creates a new group for each call and sends one message with the attachment to it. The result
  // identifies both, like that of `write`.
  const say = async (from: string, to: string[], attachment: object) => {
    const userAccountIds = to.map((name) => world.personNamed(name).userAccountId);
    const group = { localId: 1, title: 'Us', labels: null, conversationType: 'Group', userAccountIds };
    const { conversationId, conversationHash } = await ask(from, 'createConversation', group);
    const key = { conversationId, conversationHash };
    const sentMessage = await ask(from, 'sendMessage', {
      ...key,
      message: 'Look!',
      attachments: [attachment],
    });
    return { ...key, conversationMessageId: sentMessage.conversationMessageId };
  };
  const message = await say('Dafne Davies', ['Benedict Abara'], photo);
  const { contentType, contentId } = photo;
  const forward = await say('Benedict Abara', ['Giorgos Douglas', 'Wei Sharma'], { contentType, contentId });
  const forwardByMother = await say('Rhiannon Davies', ['Zac Rossi'], { contentType, contentId });
  // Returns the names of those who still receive at least one attachment from the forwarding
  // group. Two of the four names are not in that group’s `userAccountIds`: they are guardians, who
  // can read along.
  const readers = async () => {
    const names = ['Benedict Abara', 'Giorgos Douglas', 'Paloma Douglas', 'Ade Abara'];
    const loaded = await Promise.all(
      names.map((name) => ask(name, 'syncConversationMessages', { ...forward, syncTimestamp: -1 })),
    );
    return names.filter((_, index) =>
      loaded[index]?.conversationMessages.some(({ attachments }) => attachments.length),
    );
  };
  expect(await readers()).toHaveLength(4);

  // Who reports a chat can still read what is deleted later, but not this photo.
  await ask('Giorgos Douglas', 'reportConversation', { ...forward, description: 'This is mean' });
  // Deletes the first message, not the forwarded one. The readers of the other group must lose the
  // photo nevertheless.
  await ask('Dafne Davies', 'deleteMessage', message);
  // The boy’s mother can still see what he has done.
  expect(await readers()).toEqual(['Ade Abara']);
  // Her own mother may have shown it to the coach for a good reason.
  const { conversationMessages } = await ask('Zac Rossi', 'syncConversationMessages', {
    ...forwardByMother,
    syncTimestamp: -1,
  });
  expect(conversationMessages.some(({ attachments }) => attachments.length)).toBe(true);
});

it('still shows families a photo that a manager has taken and then deleted from somebody else’s message', async () => {
  const { world, ask, upload } = setUp();
  const [child, friend, friendsMother] = ['Benedict Abara', 'Giorgos Douglas', 'Paloma Douglas'];
  const userAccountIds = [child, friend].map((name) => world.personNamed(name).userAccountId);
  const group = { localId: 1, title: 'Us', labels: null, conversationType: 'Group', userAccountIds };
  const { conversationId, conversationHash } = await ask(administrator, 'createConversation', group);
  const key = { conversationId, conversationHash };
  const photo = await upload(administrator);
  const { contentType, contentId } = photo;
  await ask(administrator, 'sendMessage', { ...key, message: '', attachments: [photo] });
  const message = 'Why did she take this?';
  // The child’s answer refers to the administrator’s photo by type and id, so the upload and the
  // message that is deleted next belong to different people.
  const attachments = [{ contentType, contentId }];
  const { conversationMessageId } = await ask(child, 'sendMessage', { ...key, message, attachments });
  await ask(administrator, 'deleteMessage', { ...key, conversationMessageId });
  for (const reader of [child, friendsMother]) {
    const asked = { ...key, conversationMessageId };
    // `toMatchObject` ignores further properties, so the attachment may also contain an address.
    // What matters is that the text and the attachment are still there.
    expect(await ask(reader, 'getConversationMessage', asked)).toMatchObject({ message, attachments });
  }
});

it('deletes a club document together with its file', async () => {
  const { ask, canOpen } = setUp();
  const { docs } = await ask(administrator, 'getFolder', { sessionFolderId: 0 });
  const folders = await Promise.all(
    docs.folders.map(({ sessionFolderId }) => ask(administrator, 'getFolder', { sessionFolderId })),
  );
  // Takes the first document from the top folder or from the folders directly inside it. Deeper
  // folders are not searched.
  const [document] = [docs, ...folders.map((folder) => folder.docs)].flatMap(({ sessions }) => sessions);
  expect(canOpen(document?.externalFilePath)).toBe(true);
  await ask(administrator, 'deleteFolderFile', { sessionEntityId: document?.sessionEntityId });
  expect(canOpen(document?.externalFilePath)).toBe(false);
});
