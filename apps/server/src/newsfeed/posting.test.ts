/*
 * Sends newsfeed requests as named members of a demo club and checks the replies, the refusals and
 * what other people can read afterwards. A test gets its own world and a sender bound to it, so
 * nothing carries over from one test to the next. Media, addresses, posts and files are looked up
 * by that world, which lets a test prepare a situation directly and then let requests run into it.
 * Requests are awaited one after another where a later one builds on an earlier one. Effects on
 * others are mostly read back through `syncNewsfeed`, `unviewedNotifications` or a replaced
 * `sendPush`.
 */
import type { ResourceTag } from '@common/wire/media';
import type { Request } from '@common/wire/wire';
import { expect, it } from 'vitest';
import { directoryOf } from '../contacts/state';
import { mediaOf } from '../shared/media';
import { storageOf } from '../shared/storage';
import { requestSender } from '../testing/asking';
import { completeRequest } from '../testing/whole';
import { World } from '../world';
import { feedOf } from './feed';

/**
 * Both values belong together: `ask` changes the same world that the test reads and edits. Calling
 * this twice in one test would give two separate clubs, and edits in one would not reach requests
 * in the other.
 */
function setUp() {
  const world = new World();
  const ask = requestSender(world);
  return { world, ask };
}
/**
 * The tests rely on this person being an administrator of the club `saltmarsh`. The first test
 * shows the difference: with `postPermission` 4, this person may still post while another member
 * is refused.
 */
const administrator = 'Gwenllian Prys-Abercrombie';

it('accepts posts only from members who may write them', async () => {
  const { world, ask } = setUp();
  const club = world.clubs.get('saltmarsh')!;
  // In these requests, -1 stands for an id that refers to nothing, so this item has a caption but
  // no `customPracticeId` to show.
  const post = { postItems: [{ caption: 'Hello', customPracticeId: -1, link: '' }], multiPostCaption: '' };
  const write = (name: string) =>
    ask(name, 'createNewsfeedPost', completeRequest('createNewsfeedPost', post));
  await expect(write('Noor Haddad')).resolves.toHaveProperty('newsfeedPost');
  // The setting changes in the world between two equal requests, so nothing but the permission can
  // explain why the second one is refused. It also shows that the permission is read when a post
  // is written.
  club.newsfeedSettings = { postPermission: 4 };
  await expect(write('Noor Haddad')).rejects.toThrow('can’t post');
  await expect(write(administrator)).resolves.toHaveProperty('newsfeedPost');
});

it('has posts in a demo club although one of their authors has already left', async () => {
  const { world, ask } = setUp();
  // This person is the author of a post in `saltmarshPosts`. The contact is deleted before this
  // test first asks for the feed, so preparing the demo posts must cope with an author who isn’t
  // there.
  const targetUserAccountId = world.personNamed('Wren Ito').userAccountId;
  await ask(administrator, 'deleteContact', { targetUserAccountId });
  const { newsfeedPosts } = await ask(administrator, 'syncNewsfeed', { syncTimestamp: -1 });
  expect(newsfeedPosts).not.toHaveLength(0);
});

it('accepts a photo without a caption, but no empty post', async () => {
  const { world, ask } = setUp();
  const { dravoVoucherId } = world.clubs.get('saltmarsh')!;
  // Media of all clubs share one map, so the search compares `dravoVoucherId` to find a picture of
  // this club. It takes the first match, and the test can’t go on if the library has none.
  const photo = [...mediaOf(world).values()].find((item) => item.dravoVoucherId === dravoVoucherId)!;
  const write = (clubMediaId: number) => {
    // The caption is a space, not nothing at all: text that consists of blanks must count as no
    // text when the server decides whether a post is empty.
    const postItems = [{ caption: ' ', customPracticeId: -1, clubMediaId, link: '' }];
    return ask(
      administrator,
      'createNewsfeedPost',
      completeRequest('createNewsfeedPost', { postItems, multiPostCaption: '' }),
    );
  };
  const { newsfeedPost } = await write(photo.clubMediaId);
  // The request had just the id, but the reply has the whole `clubMedia` object. `toMatchObject`
  // also compares the length of arrays, so there must be exactly one item.
  expect(newsfeedPost.postItems).toMatchObject([{ clubMedia: { clubMediaId: photo.clubMediaId } }]);
  // This is the same request without a picture. Now neither text nor picture is left, so it is
  // refused.
  await expect(write(-1)).rejects.toThrow('empty');
});

it('lets only managers publish a photo that is tagged with somebody who mustn’t be in photos', async () => {
  const { world, ask } = setUp();
  const { userAccountId } = world.personNamed('Sami Haddad');
  const { addressId } = world.membership('saltmarsh', userAccountId)!;
  const { addresses } = directoryOf(world);
  const { dravoVoucherId } = world.clubs.get('saltmarsh')!;
  const photo = [...mediaOf(world).values()].find((item) => item.dravoVoucherId === dravoVoucherId)!;
  // A member can’t publish just any picture of the library: another test expects “can’t find this
  // picture” for that. Making the member the owner leaves the photo permission as the one reason
  // for a refusal here.
  photo.userAccountId = world.personNamed('Bo Li').userAccountId;
  const publish = (name: string, clubMediaId: number) => {
    // The tag names the person on the post itself, not on the photo. The server has to connect the
    // tag with the picture in the same post.
    const resourceTags = [
      { resourceType: 'NEWSFEED_POST', targetType: 'USER_ACCOUNT', targetId: userAccountId },
    ];
    const postItems = [{ caption: 'Well played', customPracticeId: -1, clubMediaId, link: '' }];
    const post = { postItems, multiPostCaption: '', resourceTags };
    return ask(name, 'createNewsfeedPost', completeRequest('createNewsfeedPost', post));
  };
  // This first attempt is the control. The same tag and photo are accepted as long as the address
  // doesn’t forbid photos.
  await expect(publish('Bo Li', photo.clubMediaId)).resolves.toBeTruthy();
  // The entry is replaced by a copy so that its other fields stay as they are. Permission is kept
  // with the address of the membership, which is why the test needs `addressId` and not the
  // account’s id.
  addresses.set(addressId, { ...addresses.get(addressId), photoPermission: false });
  await expect(publish('Bo Li', photo.clubMediaId)).rejects.toThrow('Sami doesn’t want to be in photos');
  // Without a photo, the tag alone is accepted: the refusal needs a picture together with a tagged
  // person who doesn’t want to be in photos.
  await expect(publish('Bo Li', -1)).resolves.toBeTruthy();
  await expect(publish(administrator, photo.clubMediaId)).resolves.toBeTruthy();
});

it('lets only somebody’s family, and the author, take their name off a post', async () => {
  const { world, ask } = setUp();
  const { userAccountId: targetId } = world.personNamed('Sami Haddad');
  const { dravoVoucherId } = world.clubs.get('saltmarsh')!;
  const photo = [...mediaOf(world).values()].find((item) => item.dravoVoucherId === dravoVoucherId)!;
  photo.userAccountId = world.personNamed('Bo Li').userAccountId;
  // The photo gets its own tag for the same person, besides the one on the post. The two differ in
  // `resourceType`, and the last check needs both to tell whether a removal reached too far.
  const photoTag = { resourceType: 'CLUB_MEDIA', targetType: 'USER_ACCOUNT', targetId } as ResourceTag;
  photo.resourceTags = [photoTag];
  const resourceTags = [{ resourceType: 'NEWSFEED_POST', targetType: 'USER_ACCOUNT', targetId }];
  const { clubMediaId } = photo;
  const postItems = [{ caption: 'A hippo', customPracticeId: -1, clubMediaId, link: '' }];
  const post = { postItems, multiPostCaption: '', resourceTags };
  const { newsfeedPost } = await ask(
    'Bo Li',
    'createNewsfeedPost',
    completeRequest('createNewsfeedPost', post),
  );
  // The test keeps the stored object and looks at it again after both requests. That works as long
  // as a removal changes this post in place and doesn’t put a new object into the feed.
  const storedPost = feedOf(world).get(newsfeedPost.newsfeedPostId)!.post;
  // The tags were sent without ids, so the ids come from the server. The default 0 is there for
  // the optional type.
  const resourceTagIds = storedPost.resourceTags!.map(({ resourceTagId = 0 }) => resourceTagId);
  // A request from somebody outside the family isn’t refused, because an error would end the test
  // here. It resolves and leaves the tag where it is, so the length stays 1.
  await ask('Wren Ito', 'removeResourceTags', { resourceTagIds });
  expect(storedPost.resourceTags).toHaveLength(1);
  // The same ids now come from the mother of the tagged boy, and the tag disappears. The different
  // result depends on who asks, not on the request.
  await ask('Noor Haddad', 'removeResourceTags', { resourceTagIds });
  expect(storedPost.resourceTags).toEqual([]);
  // Otherwise, the club could no longer tell that this picture shows him.
  expect(photo.resourceTags).toEqual([photoTag]);
});

it('shows every member the safeguarding officer, but not the officer’s access rights', async () => {
  const { world, ask } = setUp();
  const { userAccountId } = world.personNamed(administrator);
  const { addressId } = world.membership('saltmarsh', userAccountId)!;
  await ask(administrator, 'syncAddressBook', { syncTimestamp: -1, timezoneOffset: 0 });
  const { addresses } = directoryOf(world);
  const post = { title: 'Welfare officer', roleRef: 'safeGuarding' } as const;
  // The stored value is the public part plus `access`. Building it from `post` lets the last line
  // compare the reply with exactly the part that others may see.
  const clubAccesses = { ...post, access: { noPayments: true } };
  addresses.set(addressId, { ...addresses.get(addressId), clubAccesses });
  const { contacts } = await ask('Noor Haddad', 'syncAddressBook', { syncTimestamp: -1, timezoneOffset: 0 });
  const officer = contacts.find((contact) => contact.userAccountId === userAccountId);
  // `toEqual` fails if `access` still has a value, and also if the officer is missing from the
  // contacts, because `undefined` isn’t equal to `post`.
  expect(officer?.address.clubAccesses).toEqual(post);
});

it('hides a blocked member’s comments from a mother, unless they are addressed to her child', async () => {
  const { world, ask } = setUp();
  const id = (name: string) => world.personNamed(name).userAccountId;
  const contactsFilter = { blockedUserAccountIds: [id('Wren Ito')] };
  // The block is written straight into the mother’s account. It replaces her whole
  // `brivelSettings`, so nothing else in there is part of this test.
  Object.assign(world.personNamed('Noor Haddad'), { brivelSettings: { contactsFilter } });
  const { newsfeedPosts = [] } = await ask('Wren Ito', 'syncNewsfeed', { syncTimestamp: -1 });
  // With -1 for both the item and the comment, the new comment belongs to the post as a whole and
  // answers nobody.
  const about = { newsfeedPostId: newsfeedPosts[0]!.newsfeedPostId, postItemId: -1, commentId: -1 };
  // Posts a comment as the blocked member, then counts the mother’s unviewed notifications of the
  // kind `discussed`. The count covers all that she gets at that moment, not just the one for the
  // latest comment.
  const countHeard = async (tagged: string) => {
    const asked = { ...about, comment: 'Hello', taggedUserAccountIds: [id(tagged)] };
    await ask('Wren Ito', 'postComment', asked);
    const { unviewedNotifications = [] } = await ask('Noor Haddad', 'unviewedNotifications', {});
    return unviewedNotifications.filter(({ interactionType }) => interactionType.name === 'discussed').length;
  };
  // The elements are evaluated from left to right, so the comment to the mother comes first and
  // adds nothing. The one to her child then gives 1. A total of 2 would mean that the first
  // comment had come through after all.
  expect([await countHeard('Noor Haddad'), await countHeard('Sami Haddad')]).toEqual([0, 1]);
});

it('shows a discussion to its participants, and to administrators only during a complaint', async () => {
  const { world, ask } = setUp();
  const id = (name: string) => world.personNamed(name).userAccountId;
  // Counts the discussions in all posts of this person’s feed, so a discussion that turned up
  // below a wrong post would be noticed too.
  const reads = async (name: string) => {
    const { newsfeedPosts = [] } = await ask(name, 'syncNewsfeed', { syncTimestamp: -1 });
    return newsfeedPosts.flatMap(({ discussions = [] }) => discussions).length;
  };
  const { newsfeedPosts = [] } = await ask('Noor Haddad', 'syncNewsfeed', { syncTimestamp: -1 });
  const { newsfeedPostId } = newsfeedPosts[0]!;
  const about = { newsfeedPostId, postItemId: -1, commentId: -1 };
  // Tagging people is what turns a comment into a discussion: the reply then has a `discussion`,
  // and the writer and the tagged people are its participants.
  const tagged = { comment: 'Just us', taggedUserAccountIds: [id('Sami Haddad'), id('Wren Ito')] };
  // A refused comment must not start a discussion.
  const emptyComment = { ...about, ...tagged, comment: ' ' };
  // The counts below prove the point of the comment above: if the refused text had left a
  // discussion behind, the tagged reader would get 2 and not 1.
  await expect(ask('Noor Haddad', 'postComment', emptyComment)).rejects.toThrow('empty');
  const { comment, discussion } = await ask('Noor Haddad', 'postComment', { ...about, ...tagged });
  expect(newsfeedPosts[0]?.comments).not.toContainEqual(comment);
  // The tagged person reads it. Another member and the administrator don’t, so being an
  // administrator isn’t enough while nobody has complained.
  expect([await reads('Wren Ito'), await reads('Bo Li'), await reads(administrator)]).toEqual([1, 0, 0]);

  const { discussionId } = discussion!;
  const answer = { ...about, comment: 'Me too', discussionId };
  // Knowing the `discussionId` doesn’t let an outsider join. The server checks who takes part
  // before it accepts an answer.
  await expect(ask('Bo Li', 'postComment', answer)).rejects.toThrow('not in this discussion');
  const complaint = { newsfeedPostId, commentId: comment.commentId };
  // The outsider gets the same words as for a deleted comment, so the refusal doesn’t tell him
  // that the comment exists.
  await expect(ask('Bo Li', 'flagCommentInappropriate', complaint)).rejects.toThrow('no longer exists');
  await ask('Wren Ito', 'flagCommentInappropriate', complaint);
  // The complaint of a participant opens the discussion to administrators, from 0 to 1, but not to
  // the other member, who stays at 0.
  expect([await reads('Bo Li'), await reads(administrator)]).toEqual([0, 1]);
  const { unviewedNotifications = [] } = await ask(administrator, 'unviewedNotifications', {});
  // The administrator’s notification has the `discussionId`, so it leads to the discussion that
  // the complaint is about.
  expect(unviewedNotifications.map((told) => told.comment?.discussionId)).toContain(discussionId);
});

it('shows administrators a complaint until one of them decides or the post is deleted', async () => {
  const { world, ask } = setUp();
  const { newsfeedPosts = [] } = await ask('Noor Haddad', 'syncNewsfeed', { syncTimestamp: -1 });
  // The post must be by somebody else, so that the deletion at the end is an administrator
  // removing another person’s post.
  const post = newsfeedPosts.find(
    ({ userAccountId }) => userAccountId !== world.personNamed(administrator).userAccountId,
  )!;
  const { newsfeedPostId } = post;
  const reports = async () => {
    const { unviewedNotifications = [] } = await ask(administrator, 'unviewedNotifications', {});
    return unviewedNotifications.filter(({ interactionType }) => interactionType.name === 'reported').length;
  };
  // Writes a new comment and has it reported. Expecting exactly 1 also shows that no complaint
  // from an earlier round is left.
  const complain = async () => {
    const about = { newsfeedPostId, postItemId: -1, commentId: -1, comment: 'Buy my boots' };
    const { commentId } = (await ask('Wren Ito', 'postComment', about)).comment;
    await ask('Noor Haddad', 'flagCommentAdvertisement', { newsfeedPostId, commentId });
    expect(await reports()).toBe(1);
    return { newsfeedPostId, commentId };
  };
  // Keeping the comment and deleting it both count as decisions. `as const` keeps the two method
  // names as literal types, which `ask` needs to know the request that belongs to them.
  for (const decide of ['unFlagCommentAdvertisement', 'deleteComment'] as const) {
    const complaint = await complain();
    await ask(administrator, decide, complaint);
    // Another administrator may still see the complaint, and decide the same.
    await ask(administrator, decide, complaint);
    expect(await reports()).toBe(0);
  }
  // This complaint is left undecided, so its disappearance can come from nothing but the deletion
  // of the post.
  await complain();
  await ask(administrator, 'deleteNewsfeedPost', { newsfeedPostId });
  expect(await reports()).toBe(0);
});

it('lets nobody hide a comment again after an administrator has decided that it can stay', async () => {
  const { ask } = setUp();
  const { newsfeedPosts = [] } = await ask('Noor Haddad', 'syncNewsfeed', { syncTimestamp: -1 });
  const { newsfeedPostId } = newsfeedPosts[0]!;
  const answer = { newsfeedPostId, postItemId: -1, commentId: -1, comment: 'It was a clear handball' };
  const { commentId } = (await ask('Wren Ito', 'postComment', answer)).comment;
  const complaint = { newsfeedPostId, commentId };
  // Before anybody has complained, there is nothing to decide.
  await ask(administrator, 'unFlagCommentInappropriate', complaint);
  // This must still be accepted, so the decision made before any complaint hasn’t been remembered
  // as permission for the comment to stay.
  await ask('Bo Li', 'flagCommentInappropriate', complaint);
  await ask(administrator, 'unFlagCommentInappropriate', complaint);
  // Now an administrator has dealt with a real complaint, and a second one of the same kind is
  // refused.
  await expect(ask('Bo Li', 'flagCommentInappropriate', complaint)).rejects.toThrow('can stay');
  // A complaint of the other kind isn’t refused: the decision was about whether the comment is
  // inappropriate, not about whether it is an advertisement.
  await ask('Noor Haddad', 'flagCommentAdvertisement', complaint);
});

// The first value of a row fills `%s` in the title, the second is the method to call. The reported
// comment hangs below all three things, so deleting any one of them could take it away.
it.each([
  ['the post', 'deleteNewsfeedPost'],
  ['the comment that it answers', 'deleteComment'],
  ['its picture', 'deleteClubMedia'],
] as const)(
  'keeps a reported comment until an administrator decides, although a mother deletes %s',
  async (_, method) => {
    const { world, ask } = setUp();
    const [mother, insulter] = ['Noor Haddad', 'Bo Li'];
    const { userAccountId } = world.personNamed(mother);
    const photo = [...mediaOf(world).values()].find(({ dravoVoucherId }) => dravoVoucherId === 1)!;
    // The mother has to own the photo, because she both publishes and deletes it without being an
    // administrator.
    photo.userAccountId = userAccountId;
    const { clubMediaId } = photo;
    const postItems = [{ caption: '', customPracticeId: -1, clubMediaId, link: '' }];
    const newPost = completeRequest<Request<'createNewsfeedPost'>>('createNewsfeedPost', { postItems });
    const { newsfeedPost } = await ask(mother, 'createNewsfeedPost', newPost);
    const { newsfeedPostId } = newsfeedPost;
    // The comments go below the post’s item, not the post as a whole. That ties them to the
    // picture, which matters when `deleteClubMedia` removes it.
    const place = { newsfeedPostId, postItemId: newsfeedPost.postItems[0]!.postItemId! };
    const { comment } = await ask(mother, 'postComment', { ...place, commentId: -1, comment: 'My girl' });
    const { commentId } = comment;
    const insult = await ask(insulter, 'postComment', { ...place, commentId, comment: 'Runs like a cow' });
    const reported = { newsfeedPostId, commentId: insult.comment.commentId };
    await ask(mother, 'flagCommentInappropriate', reported);
    // One object has the ids for all three methods, and the chosen method finds its own among
    // them. The cast is needed because no single request type fits the union of the methods.
    await ask(mother, method, { newsfeedPostId, commentId, clubMediaIds: [clubMediaId] } as never);

    // Searches the whole reply as text, so the insult is found in whatever field it appears.
    // `Promise.all` keeps the order of the names, so an index in `feeds` belongs to the same index
    // in `names`.
    const findReaders = async () => {
      const names = [mother, insulter, administrator];
      const feeds = await Promise.all(names.map((name) => ask(name, 'syncNewsfeed', { syncTimestamp: -1 })));
      return names.filter((_name, index) => JSON.stringify(feeds[index]).includes('Runs like a cow'));
    };
    // Neither the mother who complained nor the writer sees the insult any longer, but it is kept
    // for the person who has to decide.
    expect(await findReaders()).toEqual([administrator]);
    await ask(administrator, 'deleteComment', reported);
    expect(await findReaders()).toEqual([]);
  },
);

it('lets a mother read what a man has written to her daughter below his post, although he deletes the post', async () => {
  const { world, ask } = setUp();
  const [mother, daughter, man] = ['Harriet Marsh', 'Aisha Marsh', 'Bo Li'];
  const postItems = [{ caption: 'Well played', customPracticeId: -1, link: '' }];
  const newPost = completeRequest<Request<'createNewsfeedPost'>>('createNewsfeedPost', { postItems });
  const { newsfeedPost } = await ask(man, 'createNewsfeedPost', newPost);
  const { newsfeedPostId } = newsfeedPost;
  // The tag makes the comment a discussion between the man and the daughter. The mother isn’t
  // tagged, so what she can read comes from being the girl’s mother.
  const taggedUserAccountIds = [world.personNamed(daughter).userAccountId];
  const comment = { comment: 'Don’t tell your mum', taggedUserAccountIds, postItemId: -1, commentId: -1 };
  const written = await ask(man, 'postComment', { newsfeedPostId, ...comment });
  await ask(man, 'deleteNewsfeedPost', { newsfeedPostId });

  const canRead = async (name: string) => {
    const feed = await ask(name, 'syncNewsfeed', { syncTimestamp: -1 });
    return JSON.stringify(feed).includes(comment.comment);
  };
  const findReaders = async () => {
    const names = [mother, daughter, man, administrator];
    const results = await Promise.all(names.map(canRead));
    return names.filter((_, index) => results[index]);
  };
  // After the deletion, the writer and the girl can’t read the comment any more, and the
  // administrator can’t yet, because nobody has complained.
  expect(await findReaders()).toEqual([mother]);
  const { commentId } = written.comment;
  // The mother can still report the comment by the id of the deleted post. The complaint adds the
  // administrator to the readers.
  await ask(mother, 'flagCommentInappropriate', { newsfeedPostId, commentId });
  expect(await findReaders()).toEqual([mother, administrator]);
});

it('returns the address of a post’s video', async () => {
  const { world, ask } = setUp();
  const film = { mimeType: 'video/mp4', fileSize: 9, fileName: 'cup.mp4', objectData: {} };
  const { sketch, awsDirectoryKey } = await ask(
    administrator,
    'setUpAwsSketch',
    completeRequest('setUpAwsSketch', film),
  );
  const { customPracticeId } = sketch!;
  const externalFilePath = `${awsDirectoryKey}/cup.mp4`;
  // The file is put into storage directly, where a client would upload it. It uses the directory
  // from `setUpAwsSketch`, and the next request then links this path to the video.
  storageOf(world).save(externalFilePath, film.mimeType, Buffer.from('cup'));
  const saved = { customPracticeId, externalFilePath, title: 'Cup', objectData: {} };
  await ask(
    administrator,
    'sketchSaveExternalFilePath',
    completeRequest('sketchSaveExternalFilePath', saved),
  );
  const postItems = [{ caption: '', customPracticeId, link: '' }];
  await ask(
    administrator,
    'createNewsfeedPost',
    completeRequest('createNewsfeedPost', { postItems, multiPostCaption: '' }),
  );
  // Somebody other than the uploader asks, and what she has is the `customPracticeId` from the
  // post. The reply must turn it into the stored file’s path, with `storage/` in front.
  const { URLs } = await ask(
    'Noor Haddad',
    'getEmbeddableTempUrl',
    completeRequest('getEmbeddableTempUrl', { customPracticeId }),
  );
  expect(URLs.expiringUrl).toBe(`storage/${externalFilePath}`);
});

it('accepts only text and pictures in a post that its author may use', async () => {
  const { world, ask } = setUp();
  const noor = 'Noor Haddad';
  const item = { caption: 'Us', customPracticeId: -1, link: '' };
  const post = { postItems: [item], multiPostCaption: '' };
  const { newsfeedPost } = await ask(noor, 'createNewsfeedPost', completeRequest('createNewsfeedPost', post));
  const { postItemId = 0 } = newsfeedPost.postItems[0]!;
  // Besides the item’s own fields, the client sends a comment and a deletion mark. The server must
  // take neither: the reply has no comments, and `deleted` is -1 although 1 was sent.
  const forged = {
    ...item,
    postItemId,
    comments: [{ commentId: 1, comment: 'Training is off' }],
    deleted: 1,
  };
  const saved = await ask(noor, 'savePostItem', completeRequest('savePostItem', forged));
  expect(saved.newsfeedPost.postItems[0]).toMatchObject({ comments: [], deleted: -1 });

  const others = [...mediaOf(world).values()].find(({ dravoVoucherId }) => dravoVoucherId === 1)!;
  // This request gives pictures by `clubMediaIds` with one caption and has no `postItems`. The
  // ownership check must cover this form too. An administrator may use the same picture.
  const stolen = { clubMediaIds: [others.clubMediaId], caption: 'x' };
  await expect(ask(noor, 'createNewsfeedPost', stolen)).rejects.toThrow('can’t find this picture');
  await expect(ask(administrator, 'createNewsfeedPost', stolen)).resolves.toHaveProperty('newsfeedPost');

  const { userAccountId: targetId } = world.personNamed('Wren Ito');
  const tagged = (tag: object) =>
    ask(
      noor,
      'createNewsfeedPost',
      completeRequest('createNewsfeedPost', { ...post, resourceTags: [tag as ResourceTag] }),
    );
  // The sent name doesn’t match the account. The reply has “Wren”, so the name is looked up by
  // `targetId` and not taken from the request.
  const renamed = await tagged({ targetType: 'USER_ACCOUNT', targetId, firstName: 'Sami' });
  expect(renamed.newsfeedPost.resourceTags?.[0]).toMatchObject({ targetId, firstName: 'Wren' });
  await expect(tagged({ targetType: 'CONTACT_LABEL', targetId: 99_999 })).rejects.toThrow(
    'can’t find this team',
  );
  const reaction = { newsfeedPostId: newsfeedPost.newsfeedPostId, reactionTypeId: 1000, commentId: -1 };
  // The post exists but has no item 5000, so the reaction is refused and not stored for an item
  // that nobody can see.
  await expect(ask(noor, 'reactToPost', { ...reaction, postItemId: 5000 })).rejects.toThrow(
    'no longer exists',
  );
});

it('sends nobody deleted text, and sends reported text only to administrators', async () => {
  const { world, ask } = setUp();
  const pushed: { userIds?: number[]; data: unknown }[] = [];
  // This has to be in place before the comment is written, so that the notifications about the
  // comment itself are recorded as well as those about the complaint.
  world.sendPush = (push) => pushed.push(push);
  const readers = async () => {
    const names = ['Wren Ito', administrator];
    const feeds = await Promise.all(names.map((name) => ask(name, 'syncNewsfeed', { syncTimestamp: 1 })));
    return feeds.map((feed) => JSON.stringify(feed).includes('12 Marsh Lane'));
  };
  const { newsfeedPosts = [] } = await ask('Noor Haddad', 'syncNewsfeed', { syncTimestamp: -1 });
  const { newsfeedPostId } = newsfeedPosts[0]!;
  const said = { newsfeedPostId, postItemId: -1, commentId: -1, comment: 'She lives at 12 Marsh Lane' };
  const { comment } = await ask('Noor Haddad', 'postComment', said);
  expect(await readers()).toEqual([true, true]);
  const reported = { newsfeedPostId, commentId: comment.commentId };
  await ask('Bo Li', 'flagCommentInappropriate', reported);
  // The author can’t delete a comment once it has been reported, which would take it away before
  // an administrator has decided.
  await expect(ask('Noor Haddad', 'deleteComment', reported)).rejects.toThrow('Only another');
  expect(await readers()).toEqual([false, true]);
  const told = pushed.filter(({ data }) => JSON.stringify(data).includes('12 Marsh Lane'));
  // A push without `userIds` counts as one to the id 0. Without this default, it would drop out of
  // the list and escape the check for administrators.
  const reached = told.flatMap(({ userIds = [0] }) => userIds);
  expect(reached.every((id) => world.membership('saltmarsh', id)?.isAdministrator)).toBe(true);
  await ask(administrator, 'deleteComment', reported);
  expect(await readers()).toEqual([false, false]);

  const post = { postItems: [{ caption: '12 Marsh Lane', customPracticeId: -1 }], multiPostCaption: '' };
  const own = await ask('Noor Haddad', 'createNewsfeedPost', completeRequest('createNewsfeedPost', post));
  // The same address now stands in a post’s caption. Nobody reports this post, so deleting it
  // removes the text for the administrator too.
  expect(await readers()).toEqual([true, true]);
  await ask('Noor Haddad', 'deleteNewsfeedPost', { newsfeedPostId: own.newsfeedPost.newsfeedPostId });
  expect(await readers()).toEqual([false, false]);
});

it('removes a deleted picture from its posts without leaving a gap', async () => {
  const { world, ask } = setUp();
  const pushed: { method: string; userIds?: number[] }[] = [];
  const { dravoVoucherId } = world.clubs.get('saltmarsh')!;
  const ids = [...mediaOf(world).values()]
    .filter((item) => item.dravoVoucherId === dravoVoucherId)
    .map(({ clubMediaId }) => clubMediaId);
  // The test needs three different pictures of the club. With fewer, the missing ids would be 0
  // and the posts below couldn’t be written as intended.
  const [first = 0, second = 0, third = 0] = ids;
  const write = async (...shown: [id: number, caption: string][]) => {
    const postItems = shown.map(([clubMediaId, caption]) => ({
      clubMediaId,
      caption,
      customPracticeId: -1,
      link: '',
    }));
    const { newsfeedPost } = await ask(
      administrator,
      'createNewsfeedPost',
      completeRequest('createNewsfeedPost', {
        postItems,
        multiPostCaption: '',
      }),
    );
    return newsfeedPost.newsfeedPostId;
  };
  // The three posts cover what can be left after the deletion: another picture, just a caption, or
  // nothing worth showing.
  const [several, alone, bare] = [
    await write([first, 'The derby'], [second, ''], [third, 'The crowd']),
    await write([first, 'Only one']),
    await write([first, '']),
  ];
  // Recording starts after the posts have been written, so the list has just the notifications
  // that the deletion causes.
  world.sendPush = (push) => pushed.push(push);
  await ask(administrator, 'deleteClubMedia', { clubMediaIds: [first, second] });
  const { newsfeedPosts = [] } = await ask('Noor Haddad', 'syncNewsfeed', { syncTimestamp: 1 });
  const shown = (id: number) => newsfeedPosts.find(({ newsfeedPostId }) => newsfeedPostId === id);
  // Two of three pictures go. The caption of the first moves to `multiPostCaption` so that its
  // text isn’t lost, and the third picture is now the only item, with no hole before it.
  expect(shown(several)).toMatchObject({
    multiPostCaption: 'The derby',
    postItems: [{ clubMediaId: third, caption: 'The crowd' }],
  });
  // The text keeps this post alive: `deleted` stays -1, and the item remains with -1 in place of
  // the picture’s id.
  expect(shown(alone)).toMatchObject({ deleted: -1, postItems: [{ clubMediaId: -1, caption: 'Only one' }] });
  expect(shown(bare)?.deleted).toBeGreaterThan(0);
  const { userAccountId } = world.personNamed('Noor Haddad');
  const told = pushed.filter(({ userIds }) => userIds?.includes(userAccountId)).map(({ method }) => method);
  // Readers are told about both outcomes: a changed item and a deleted post. Order and further
  // notifications don’t matter to `arrayContaining`.
  expect(told).toEqual(expect.arrayContaining(['savePostItem', 'deleteNewsfeedPost']));
});

it('refuses a reply to a comment that has been deleted or hidden', async () => {
  const { ask } = setUp();
  const { newsfeedPosts = [] } = await ask(administrator, 'syncNewsfeed', { syncTimestamp: -1 });
  // The test needs two comments in one post, one to delete and one to hide, so it looks for a post
  // with at least two. A post without `comments` counts as having 0.
  const { newsfeedPostId, comments = [] } = newsfeedPosts.find((post) => (post.comments?.length ?? 0) > 1)!;
  const [first, second] = comments;
  const answer = (name: string, commentId: number) =>
    ask(name, 'postComment', { newsfeedPostId, postItemId: -1, commentId, comment: 'Quite right' });
  await ask(administrator, 'deleteComment', { newsfeedPostId, commentId: first!.commentId });
  await ask(administrator, 'flagCommentAdvertisement', { newsfeedPostId, commentId: second!.commentId });
  // A deleted comment can’t be answered even by an administrator. A hidden one can, by an
  // administrator but not by another member.
  await expect(answer(administrator, first!.commentId)).rejects.toThrow('no longer exists');
  await expect(answer('Noor Haddad', second!.commentId)).rejects.toThrow('no longer exists');
  await expect(answer(administrator, second!.commentId)).resolves.toHaveProperty('comment');
});
