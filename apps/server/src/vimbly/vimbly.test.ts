/*
 * Runs the requests for posts through a real `RequestDispatcher`, from saving and drawing to
 * deleting pictures and adding tags. Before each test, a new `World`, an empty `pushed` list and a
 * new `ask` replace the old ones, so no test sees the data of another. `ask` sends a request as a
 * named person and returns the reply's data, or rejects with the server's message. Drawing goes on
 * after the reply, so those tests wait for a push or a notification to learn the result.
 */
import { templateId, templates } from '@common/posts/templates';
import type { VimblyPost } from '@common/wire/vimbly';
import type { Method, Reply, Request } from '@common/wire/wire';
import sharp from 'sharp';
import { beforeEach, expect, it } from 'vitest';
import { notificationsOf } from '../newsfeed/notifications';
import { RequestDispatcher } from '../request-dispatcher';
import { storageOf } from '../shared/storage';
import { completeRequest } from '../testing/whole';
import { World } from '../world';
import { postsOf } from './posts';

let world: World;
let ask: <M extends Method>(name: string, method: M, fields: Request<M>) => Promise<Reply<M>>;
let pushed: { userIds?: number[]; data: { vimblyPost?: VimblyPost; error?: string } }[];

beforeEach(() => {
  world = new World();
  pushed = [];
  // `push` on an array returns the new length, so this reports at least 1 for every message. A
  // later test returns 0 instead, to act as if no device had received it.
  world.sendPush = (push) => pushed.push(push as (typeof pushed)[0]);
  const dispatcher = new RequestDispatcher(world);
  ask = async (name, method, fields) => {
    const { userAccountId } = world.personNamed(name);
    const who = { userAccountId, userHash: world.sharedCredentialOf(userAccountId), club: 'saltmarsh' };
    // The method and the person's credentials come after the completed fields, so they win if a
    // field has the same name.
    const answer = await dispatcher.answer({
      ...completeRequest(method as Method, fields as object),
      method,
      ...who,
    });
    const { responseType, responseData, responseMessage } = JSON.parse(answer ?? '{}');
    // An error reply becomes a rejected promise. That lets the tests check refusals with
    // `rejects.toThrow` and a part of the message.
    if (responseType === 'error') throw new Error(responseMessage);
    return responseData;
  };
});

/**
 * Tests send this with the id -1 and then go on with the post from the reply, because later
 * requests need the id it carries.
 */
const post = {
  vimblyPostId: -1,
  type: 'result',
  format: 'Post',
  status: 'Draft',
  sections: [],
  modified: -1,
  postTemplateId: templateId('result', 'Post'),
  directory: null,
  thumbnailFileName: null,
} as unknown as VimblyPost;
const [coach, player] = ['Oluwaseun Adébáyò-Fairweather', 'Noor Haddad'];
/**
 * The opponent's text contains markup characters and an emoji, so every successful drawing with
 * this order also proves that such text doesn't break the picture. Modifications from a test are
 * spread last and replace a default with the same key.
 */
const order = (modifications: Record<string, unknown>) => ({
  template_id: templateId('result', 'Post'),
  output_format: 'png' as const,
  max_width: 160,
  modifications: { 'opponent.text': '</text><image href="/etc/passwd"/> 🏆', ...modifications },
});

it('shows posts only to their authors, and reports if another device has saved a newer version', async () => {
  const { vimblyPost } = await ask(coach, 'saveVimblyPost', { vimblyPost: post });
  const all = { authorId: -1, dravoVoucherId: vimblyPost.dravoVoucherId, joinGallery: true } as const;
  expect((await ask(player, 'findVimblyPosts', all)).vimblyPosts).toEqual([]);
  await expect(ask(player, 'saveVimblyPost', { vimblyPost })).rejects.toThrow('can’t find this post');
  await expect(ask(coach, 'findVimblyPosts', { ...all, dravoVoucherId: -1 })).rejects.toThrow('another club');

  await ask(coach, 'saveVimblyPost', { vimblyPost: { ...vimblyPost, format: 'Reel' } });
  // This sends the first reply again, although the format has become Reel in the meantime. The
  // server must not overwrite the newer post, but mark the reply as outdated and return the stored
  // version.
  const late = await ask(coach, 'saveVimblyPost', { vimblyPost });
  expect(late).toMatchObject({ isOutdated: true, vimblyPost: { format: 'Reel' } });
});

it('draws a thumbnail with a sponsor from the club’s site, and names a picture that can’t be read', async () => {
  const { vimblyPost } = await ask(coach, 'saveVimblyPost', { vimblyPost: post });
  const { vimblyPostId } = vimblyPost;
  const sponsor = { 'Sponsor1.source': 'http://127.0.0.1/media/news/sponsor-bakery.svg' };
  const asked = { vimblyPostId, mimeType: 'image/png', renderRequest: order(sponsor) };
  const { vimblyPost: shown } = await ask(coach, 'makeVimblyPostThumbnail', asked);
  const file = storageOf(world).find(`${shown.directory}/${shown.thumbnailFileName}`);
  // The width of 160 comes from `max_width` in the order, so this also shows that the limit
  // reaches the finished file.
  expect(await sharp(file?.content as Buffer).metadata()).toMatchObject({ format: 'png', width: 160 });

  // The file exists but its content is plain text, so the drawing fails while reading the picture,
  // not while finding it. The message has to name the file, so that the author knows which one to
  // replace.
  storageOf(world).save('clubs/1/broken.jpg', 'image/jpeg', 'no picture');
  const broken = order({ 'Media.source': 'http://127.0.0.1/storage/clubs/1/broken.jpg' });
  await expect(ask(coach, 'makeVimblyPostThumbnail', { ...asked, renderRequest: broken })).rejects.toThrow(
    '“broken.jpg” can’t be read',
  );
});

it('tells the author when a picture is ready, and returns the post to a draft if it fails', async () => {
  const { vimblyPost } = await ask(coach, 'saveVimblyPost', { vimblyPost: post });
  const { vimblyPostId } = vimblyPost;
  const asked = { vimblyPostId, mimeType: 'image/png', title: 'Result' } as const;
  // Orders a picture and waits for its result. The list is emptied first, because a message from
  // an earlier order would otherwise end the wait at once. The reply itself only says
  // `Generating`; success or failure arrives later in the push.
  const told = async (renderRequest: ReturnType<typeof order>) => {
    pushed = [];
    const answer = await ask(coach, 'vimblyGenerate', { ...asked, renderRequest });
    expect(answer.vimblyPost.status).toBe('Generating');
    await expect.poll(() => pushed.length, { timeout: 15_000 }).toBe(1);
    return pushed[0];
  };
  const made = await told(order({}));
  expect(made?.userIds).toEqual([world.personNamed(coach).userAccountId]);
  expect(made?.data.vimblyPost).toMatchObject({
    status: 'Generated',
    generatedClubMedia: { mimeType: 'image/png' },
  });
  // A changed post becomes a draft again. A note about where it was shared does not count as a change.
  const known = made?.data.vimblyPost as VimblyPost;
  const socialHandles = { x: { onOff: true, detail: '' } };
  const noted = await ask(coach, 'saveVimblyPost', { vimblyPost: { ...known, socialHandles } });
  expect(noted.vimblyPost.status).toBe('Generated');
  // If a second picture fails, the post keeps its first one.
  const wrong = { ...order({}), template_id: 'unknown' };
  // A failed order puts the post back to where it stood before: here to `Generated`, because a
  // first picture exists, and further below to `Draft`, because the changed format had already
  // made it a draft.
  const again = (await told(wrong))?.data;
  expect(again).toMatchObject({ error: 'We can’t find this template', vimblyPost: { status: 'Generated' } });
  // Unlike the social handles above, the format affects the picture, so changing it makes the
  // finished picture outdated.
  const next = { ...(again?.vimblyPost as VimblyPost), format: 'Reel' as const };
  const changed = await ask(coach, 'saveVimblyPost', { vimblyPost: next });
  expect(changed.vimblyPost.status).toBe('Draft');
  expect((await told(wrong))?.data.vimblyPost?.status).toBe('Draft');

  // If the author has closed the app, a notification tells them later.
  world.sendPush = () => 0;
  await ask(coach, 'vimblyGenerate', { ...asked, renderRequest: order({}) });
  // A function, so that each round of the poll reads the notifications again instead of checking
  // one old list.
  const news = () => notificationsOf(world).visibleFor(world.personNamed(coach).userAccountId);
  await expect.poll(() => news().some(({ vimblyPost: made }) => !!made), { timeout: 15_000 }).toBe(true);

  // The picture may have been shared, so it is kept.
  await ask(coach, 'deleteVimblyPost', { vimblyPostId });
  expect(storageOf(world).find(known.generatedClubMedia!.originalFileLocation)).toBeDefined();
});

it('saves a picture from a template with the template’s type and the link to its page', async () => {
  pushed = [];
  const reel = templates.find(({ kind, format }) => kind === 'teamsheet' && format === 'Reel')!;
  // There is no saved post behind the id -1, so the type and the format in the result can only
  // come from the template.
  await ask(coach, 'vimblyGenerate', {
    vimblyPostId: -1,
    mimeType: 'image/png',
    title: 'Team Selection: Falcons vs Rovers',
    renderRequest: { ...order({}), template_id: reel.id },
    description: 'Falcons vs Rovers, 3 May',
    eventUrl: 'http://127.0.0.1/events/event/7',
  });
  await expect.poll(() => pushed.length, { timeout: 15_000 }).toBe(1);
  // The title ends with "Falcons vs Rovers" and the description begins with it, but the caption
  // contains it once. Only ", 3 May" is added to the title, and the link follows on its own line.
  expect(pushed[0]?.data.vimblyPost).toMatchObject({
    type: 'teamsheet',
    format: 'Reel',
    generatedClubMedia: {
      caption: 'Team Selection: Falcons vs Rovers, 3 May\nhttp://127.0.0.1/events/event/7',
    },
  });
});

it('removes a deleted picture from a post, even if the post was open on a device', async () => {
  const { userAccountId: authorId } = world.personNamed(coach);
  const own = { userAccountId: authorId, excludeCreatomate: true } as const;
  const [clubMedia] = (await ask(coach, 'getUserClubMedia', own)).userClubMedia;
  // The same picture is used twice, directly in a section and deeper down for a player, because
  // both places must lose it.
  const sections = [
    { type: 'Media', data: { clubMedia, mediaPlacement: 'Background' } },
    { type: 'Players', data: { teamsheet: [{ firstName: 'Noor', lastName: 'Haddad', clubMedia }] } },
  ] as VimblyPost['sections'];
  const { vimblyPost } = await ask(coach, 'saveVimblyPost', { vimblyPost: { ...post, sections } });
  const made = postsOf(world).get(vimblyPost.vimblyPostId)!;
  // Writing the status straight into the store saves the time for a drawing. The post must not be
  // a draft here, or the check for `Draft` below would prove nothing.
  postsOf(world).set(vimblyPost.vimblyPostId, { ...made, status: 'Generated' });
  await ask(coach, 'deleteClubMedia', { clubMediaIds: [clubMedia!.clubMediaId] });
  const all = { authorId, dravoVoucherId: vimblyPost.dravoVoucherId, joinGallery: true } as const;
  const [stored] = (await ask(coach, 'findVimblyPosts', all)).vimblyPosts;
  // Only the picture disappears: the player stays in the team, and the placement falls back from
  // `Background` to `None`.
  const rest = [
    { type: 'Media', data: { mediaPlacement: 'None' } },
    { type: 'Players', data: { teamsheet: [{ firstName: 'Noor', lastName: 'Haddad' }] } },
  ];
  expect(stored?.sections).toEqual(rest);
  expect(stored?.status).toBe('Draft');
  // Acts like a device that still shows the deleted picture. Everything but the sections comes
  // from the stored post, and the server has to remove the picture once more while saving.
  const late = await ask(coach, 'saveVimblyPost', { vimblyPost: { ...stored!, sections } });
  expect(late.vimblyPost.sections).toEqual(rest);
});

it('shows tags that were added to a photo after it was put into a post, without changing the finished post', async () => {
  const { userAccountId: authorId } = world.personNamed(coach);
  const own = { userAccountId: authorId, excludeCreatomate: true } as const;
  const item = (await ask(coach, 'getUserClubMedia', own)).userClubMedia[0]!;
  // The copy in the post starts without tags, so a tag found later must have come from the photo
  // itself.
  const clubMedia = { ...item, resourceTags: [] };
  const sections = [
    { type: 'Media', data: { clubMedia, mediaPlacement: 'Background' } },
  ] as unknown as VimblyPost['sections'];
  const { vimblyPost } = await ask(coach, 'saveVimblyPost', { vimblyPost: { ...post, sections } });
  const { vimblyPostId, dravoVoucherId } = vimblyPost;
  postsOf(world).set(vimblyPostId, { ...postsOf(world).get(vimblyPostId)!, status: 'Generated' });

  const { userAccountId: targetId } = world.personNamed(player);
  const tag = {
    targetType: 'USER_ACCOUNT',
    targetId,
    resourceType: 'CLUB_MEDIA',
    resourceId: item.clubMediaId,
  };
  await ask(coach, 'addResourceTags', { tags: [tag] } as unknown as Request<'addResourceTags'>);
  const named = [expect.objectContaining({ targetId })];
  // The photo may have other tags as well, so this only requires that the new one is among them.
  const shows = expect.objectContaining({ resourceTags: expect.arrayContaining(named) });
  const all = { authorId, dravoVoucherId, joinGallery: true } as const;
  const found = (await ask(coach, 'findVimblyPosts', all)).vimblyPosts.find(
    (one) => one.vimblyPostId === vimblyPostId,
  )!;
  expect(found.sections).toEqual([
    { type: 'Media', data: { clubMedia: shows, mediaPlacement: 'Background' } },
  ]);
  // The editor may still be open with the photo’s previous tags.
  const saved = await ask(coach, 'saveVimblyPost', { vimblyPost: { ...found, sections } });
  // The sections sent here still have the empty tag list. The reply shows the current tags anyway,
  // and the post stays `Generated`, so a difference in tags alone doesn't count as a change.
  expect(saved.vimblyPost).toMatchObject({ status: 'Generated', sections: found.sections });
});
