/*
 * These tests start a real server, post forms to its upload paths and fetch the returned addresses
 * again. They check who may change a portrait or a mask, which clubs show a new portrait, and when
 * earlier files disappear. Refused uploads answer with the plain text “error”, so the tests
 * compare the text of the answer.
 */
import type { VimblyPost } from '@common/wire/vimbly';
import type { Request } from '@common/wire/wire';
import { expect, it, onTestFinished } from 'vitest';
import { serve } from '../serve';
import { requestSender } from '../testing/asking';
import { completeRequest } from '../testing/whole';
import { postsOf } from '../vimbly/posts';

/**
 * In latin1, \x89 stays one byte, as the start of a PNG requires. The rest is no real image,
 * because the tests only need the type to be recognised.
 */
const png = Buffer.from('\x89PNG picture', 'latin1').toString('base64');

it('accepts a member’s picture from the member, their family, and the managers and administrators', async () => {
  const server = await serve();
  onTestFinished(() => server.close());
  const id = (name: string) => server.world.personNamed(name).userAccountId;
  const post = async (who: string, whose: string, imageDataString = png) => {
    const userHash = who && server.world.sharedCredentialOf(id(who));
    const body = new URLSearchParams({ userAccountId: String(id(whose)), imageDataString, userHash });
    const answer = await fetch(`${server.url}/brivel/UserProfile/S3SetProfileImage.do`, {
      method: 'POST',
      body,
    });
    return answer.text();
  };
  expect(await post('', 'Sami Haddad')).toBe('error');
  expect(await post('Bo Li', 'Sami Haddad')).toBe('error');
  // Noor may change this picture, so it is the content that causes the refusal here.
  expect(await post('Noor Haddad', 'Sami Haddad', btoa('<script>'))).toBe('error');
  const familys = await post('Noor Haddad', 'Sami Haddad');
  const shown = () => server.world.personIn('saltmarsh', id('Sami Haddad'))?.portraitSource;
  const elsewhere = () => server.world.personNamed('Sami Haddad').portraitSource;
  for (const who of ['Oluwaseun Adébáyò-Fairweather', 'Gwenllian Prys-Abercrombie']) {
    const address = await post(who, 'Sami Haddad');
    // An upload by a manager or administrator changes the portrait in this club only. Elsewhere,
    // the family's picture stays.
    expect([shown(), elsewhere()]).toEqual([address, familys]);
    expect((await fetch(server.url + address)).headers.get('content-type')).toBe('image/png');
  }
  // A later upload by the family replaces the club's own version again.
  expect(await post('Noor Haddad', 'Sami Haddad')).toBe(shown());

  // A family that is still waiting for approval may upload its own pictures. Other waiting people may not.
  for (const who of ['Noor Haddad', 'Oluwaseun Adébáyò-Fairweather', 'Sami Haddad']) {
    // All their memberships are set to waiting, so no other club can still grant the right.
    for (const { club } of server.world.clubsOf(id(who))) {
      server.world.membership(club, id(who))!.waiting = { since: Date.now(), teamId: 0, message: '' };
    }
  }
  expect(await post('Noor Haddad', 'Sami Haddad')).not.toBe('error');
  // The check for family comes before the check for waiting, and the one for managers after it. So
  // Noor still succeeds, and Oluwaseun no longer does.
  expect(await post('Oluwaseun Adébáyò-Fairweather', 'Sami Haddad')).toBe('error');
});

it('deletes a child’s portraits when the mother removes them', async () => {
  const server = await serve();
  onTestFinished(() => server.close());
  const { world, url } = server;
  const { userAccountId } = world.personNamed('Sami Haddad');
  const userHash = world.sharedCredentialOf(world.personNamed('Noor Haddad').userAccountId);
  const upload = async () => {
    const body = new URLSearchParams({
      userAccountId: String(userAccountId),
      imageDataString: png,
      userHash,
    });
    const path = '/brivel/UserProfile/S3SetProfileImage.do';
    return (await fetch(url + path, { method: 'POST', body })).text();
  };
  // Each upload gets a random file name, so the second doesn't overwrite the first and both
  // addresses work until the removal.
  const portraits = [await upload(), await upload()];
  const statuses = () => Promise.all(portraits.map(async (path) => (await fetch(url + path)).status));
  expect(await statuses()).toEqual([200, 200]);

  const change = { targetUserAccountId: userAccountId, updateFields: { portraitSource: '' } };
  const request = completeRequest<Request<'updateProfile'>>('updateProfile', change);
  await requestSender(world)('Noor Haddad', 'updateProfile', request);
  // Earlier portraits must go as well, not just the current one.
  expect(await statuses()).toEqual([404, 404]);
});

it('lets members replace only their own masks', async () => {
  const server = await serve();
  onTestFinished(() => server.close());
  const addressBookId = String(server.world.clubs.get('saltmarsh')!.addressBookId);
  const post = async (who: string, fileName: string, replaces = '') => {
    const userHash = server.world.sharedCredentialOf(server.world.personNamed(who).userAccountId);
    const body = new URLSearchParams({ addressBookId, fileName, replaces, imageData: png, userHash });
    const answer = await fetch(`${server.url}/brivel/Vimbly/UploadMask.do`, { method: 'POST', body });
    return answer.text();
  };
  // The first upload makes Wren the author of this mask. The path consists of the address book's
  // id and the file name, so the same name from Tomasz means the same file.
  const { fullUrl } = JSON.parse(await post('Wren Ito', 'wren.png'));
  expect(await post('Tomasz Quill', 'wren.png')).toBe('error');
  // The name to be replaced is checked too, before anything is stored, so a new name of one's own
  // doesn't help.
  expect(await post('Tomasz Quill', 'mine.png', 'wren.png')).toBe('error');
  expect((await fetch(server.url + fullUrl)).status).toBe(200);
  // No post mentions the old mask, so it is deleted once the new one is stored.
  expect(await post('Wren Ito', 'new.png', 'wren.png')).toContain('new.png');
  expect((await fetch(server.url + fullUrl)).status).toBe(404);

  // A copy of the post still shows the previous mask, so the mask is kept.
  const shown = JSON.parse(await post('Wren Ito', 'shown.png', 'new.png')) as { fullUrl: string };
  // saveMask searches the posts' JSON for the mask's path, so a post with little more than this
  // address is enough to keep the file.
  const sections = [{ type: 'Media', data: { mediaSettings: { maskFilename: shown.fullUrl } } }];
  postsOf(server.world).set(2, { sections } as unknown as VimblyPost);
  await post('Wren Ito', 'newer.png', 'shown.png');
  expect((await fetch(server.url + shown.fullUrl)).status).toBe(200);
});
