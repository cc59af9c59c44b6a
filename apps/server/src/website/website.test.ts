/*
 * These tests check a club's website from outside: who may save, publish and read its pages, whom
 * visitors' messages reach, and how redirects, pictures, menus and featured stories behave. Many
 * of them call `setUp`, which starts a server with demo data and returns helpers that send
 * requests as a named member. The helpers and the test share one world, so a test can change
 * clubs, events or files directly and see the effect in its next request. Results are read from
 * the answers, from the world's outbox, or from the saved files and the published site. A few
 * tests use a `World` without a server and ask it directly.
 */
import { localCaptchaToken } from '@common/captcha-token';
import { Environment } from '@common/environment';
import { parseRenderTarget } from '@common/render-target';
import { isPublicPage } from '@common/site-pages';
import { MINUTE_MS } from '@common/time';
import type { SiteDocument, SitePage } from '@common/wire/website';
import type { Method } from '@common/wire/wire';
import { createCipheriv } from 'node:crypto';
import { EventEmitter } from 'node:events';
import https from 'node:https';
import { Readable } from 'node:stream';
import { expect, it, onTestFinished, vi } from 'vitest';
import { labelsOf } from '../contacts/records';
import { eventsOf, sharedEventIdsOf } from '../events/state';
import { RequestDispatcher } from '../request-dispatcher';
import { serve } from '../serve';
import { storageOf } from '../shared/storage';
import { requestSender } from '../testing/asking';
import { completeRequest } from '../testing/whole';
import { World } from '../world';
import { sitesOf } from './demo';
import { publishedSite } from './published';
import { canPublish } from './rights';
import { rendererOf } from './site-renderer';

/**
 * The tests use this member as the club's administrator and webmaster. Messages that find no other
 * receiver are expected at this person's address, and saves that others are refused are expected
 * to succeed here.
 */
const gwen = 'Gwenllian Prys-Abercrombie';

/**
 * Starts a server for the calling test and closes it when that test finishes, even if the test
 * fails. The returned helpers are bound to this server, so they must not be kept for another test.
 */
async function setUp() {
  const server = await serve();
  onTestFinished(() => server.close());
  const { world, url } = server;
  const { addressBookId, dravoVoucherId } = world.clubs.get('saltmarsh')!;
  const hashOf = (name: string) => world.sharedCredentialOf(world.personNamed(name).userAccountId);
  // Returns the text of a successful answer, but only the number of the status otherwise. So an
  // expected 'error' means that the server answered successfully with that word, while 403 or 404
  // means that it refused the request itself. `from` becomes the forwarded address by which the
  // server tells visitors apart.
  const post = async (path: string, body: string | URLSearchParams, credential = '', from = '') => {
    const headers = {
      authorization: `Bearer ${credential}`,
      'content-type': 'application/json',
      'x-forwarded-for': from,
    };
    // The body is turned into a plain string below, so `fetch` can't recognise a form by itself.
    // Without this line, a form would be announced as JSON.
    if (body instanceof URLSearchParams) {
      headers['content-type'] = 'application/x-www-form-urlencoded';
    }
    const answer = await fetch(url + path, { method: 'POST', headers, body: String(body) });
    return answer.ok ? answer.text() : answer.status;
  };
  // Gives only the status. `fetch` follows redirects here, so tests of a redirect itself call
  // `fetch` with `redirect: 'manual'` instead.
  const get = async (path: string, credential = '') =>
    (await fetch(url + path, { headers: { authorization: `Bearer ${credential}` } })).status;
  /** The form always names an administrator, but this does not prove who sends it. */
  const write = (
    fileName: string,
    credential?: string,
    contents = fileName.includes('images') ? '[]' : '{}',
  ) => {
    // The default contents depend on the file's name because the server checks the shape of some
    // files: the picture library must be a list, so `{}` would be refused there for a reason that
    // has nothing to do with the sender's rights.
    const userAccountId = String(world.personNamed(gwen).userAccountId);
    const form = { userAccountId, addressBookId: String(addressBookId), contents, fileName };
    return post('/brivel/WriteWebsiteJSON.do', new URLSearchParams(form), credential);
  };
  // This is the map that the server itself uses and not a copy. Setting an entry changes the
  // website without any check of rights or contents, and a successful `write` shows up here.
  const files = sitesOf(world).get(dravoVoucherId)!.files;
  // Sends a request as the named member. The method, club and credential come after the completed
  // fields, so they win over fields of the same name. A refusal isn't thrown but returned as its
  // message, which is why tests look for words in the result. If the server answers with a bare
  // status such as 500, that parses as a number without either property, and the result is
  // `undefined`.
  const ask = async (name: string, method: Method, fields: object) => {
    const asked = { ...completeRequest(method, fields), method, club: 'saltmarsh', userHash: hashOf(name) };
    const { responseData, responseMessage } = JSON.parse(
      String(await post('/servlet/chat', JSON.stringify(asked))),
    );
    return responseData ?? responseMessage;
  };
  return { world, hashOf, post, get, write, files, ask };
}

it('lets only people with the right role save a website file, whatever the form claims', async () => {
  const { world, hashOf, write, files } = await setUp();
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!.teamId;
  // The report and the scorecard must belong to a real match of this team, because the rows below
  // expect different answers for people with different roles on it. The match's number is part of
  // both file names.
  const match = [...eventsOf(world)('saltmarsh').values()].find(
    ({ contactLabelIds, eventType }) => eventType === 'Fixture' && contactLabelIds.includes(team),
  )!.eventFixtureId;
  const report = `events/reports/${match}_template_1.json`;
  const menu = files.get('menu.json');
  // Each row holds a name, a file and whether saving must succeed. An empty name stands for
  // somebody without a credential: `name && hashOf(name)` then stays empty, and no member is
  // looked up.
  const cases: [string, string, boolean][] = [
    ['', 'menu.json', false],
    ['Maëlle Kowalczyk', report, true],
    ['Noor Haddad', 'menu.json', false],
    ['Noor Haddad', 'site-images.json', false],
    ['Noor Haddad', report, false],
    ['Noor Haddad', `events/${match}/scorecard.json`, false],
    ['Maëlle Kowalczyk', `events/${match}/scorecard.json`, true],
    ['Oluwaseun Adébáyò-Fairweather', 'site-images.json', true],
    ['Oluwaseun Adébáyò-Fairweather', 'menu.json', false],
  ];
  for (const [name, file, mayWrite] of cases) {
    const answer = await write(file, name && hashOf(name));
    // The name and the file are part of both compared texts, so a failure shows which row it
    // concerns.
    expect(`${name} ${file} ${answer}`).toBe(`${name} ${file} ${mayWrite ? 'saved' : 'error'}`);
  }
  // An 'error' alone would not show that the file was left alone, so its text is compared too. The
  // administrator then sends the same contents successfully, which shows that the refusals were
  // about the role and not about the contents.
  expect(files.get('menu.json')).toBe(menu);
  expect(await write('menu.json', hashOf(gwen))).toBe('saved');
});

it('refuses a file that would break the site’s pages, and accepts every file that the app writes', async () => {
  const { write, files, hashOf } = await setUp();
  // A menu with a property that is unknown and an icon that is null must still be accepted.
  // Stricter checks would lock a club out of saving its own older menu.
  const older = JSON.stringify({ mainMenu: [{ anchorText: 'About', page: 'about', iconUrl: null }], old: 1 });
  // The first rows have valid JSON of the wrong shape, such as a number where a list of submenu
  // items belongs. The last row writes each existing file back with its own text. These texts are
  // copied into the list before the loop starts, so the demo menu is still written after the older
  // menu has replaced it.
  for (const [name, contents, answer] of [
    ['menu.json', '{"mainMenu":[{"page":"about","subMenuItems":5}]}', 'error'],
    ['menu.json', '{"mainMenu":[null]}', 'error'],
    ['sponsors.json', '{"headline":{"length":1}}', 'error'],
    ['site-settings.json', '[]', 'error'],
    ['site-images.json', '{}', 'error'],
    ['redirects.json', '{"saltmarsh":[{"from":5,"to":"/"}]}', 'error'],
    ['routes.json', '{"routes":[5]}', 'error'],
    ['menu.json', older, 'saved'],
    ...[...files].map(([file, text]) => [file, text, 'saved'] as const),
  ] as const) {
    expect(`${name} ${await write(name, hashOf(gwen), contents)}`, contents).toBe(`${name} ${answer}`);
    // A saved file must be stored exactly as it was sent, and a refused one must not be stored at
    // all. For a refused row, the comparison with the stored text has to be false.
    expect(files.get(name) === contents, name).toBe(answer === 'saved');
  }
});

it('refuses unusual addresses and forms without an error', async () => {
  const { get, post } = await setUp();
  // The spy keeps the console quiet and records whether anything was reported. The statuses alone
  // would not show whether the server foresaw such input or ran into an exception.
  const failed = vi.spyOn(console, 'error').mockReturnValue();
  onTestFinished(() => failed.mockRestore());
  // `%25` decodes to a single percent sign, which is not a valid escape itself. Code that decodes
  // the value a second time would throw.
  const publishing = JSON.stringify({ publishPost: { publishUrls: ['partial=%25'] } });
  expect(await post('/sites/saltmarsh/publish', publishing)).toBe(403);
  expect(await post('/brivel/Websites/UploadFile', 'no form')).toBe(404);
  expect(await get('/brivel/proxy/imgProxy.jsp?imgURL=%25')).toBe(404);
  expect(await get('/brivel/proxy/imgProxy.jsp?imgURL=http://[')).toBe(404);
  expect(failed).not.toHaveBeenCalled();
});

it('accepts pictures from members who write about their team, but not from other members', async () => {
  const { world, hashOf, post } = await setUp();
  const folder = String(world.clubs.get('saltmarsh')?.dravoVoucherId);
  const form = {
    directoryFromId: folder,
    mainName: 'goal',
    fileExtension: '.png',
    imageDataString: 'iVBORw==',
  };
  // The form is the same for both members, so only the credential can make the difference. A
  // successful answer contains the main name of the picture; a refusal is the word 'error'.
  const bring = (name: string) => post('/brivel/Websites/Upload.do', new URLSearchParams(form), hashOf(name));
  expect(await bring('Oluwaseun Adébáyò-Fairweather')).toContain('goal');
  expect(await bring('Noor Haddad')).toBe('error');
});

it('sends visitors’ messages to the people named in the settings, or otherwise to the administrators', async () => {
  const { world, post } = await setUp();
  const [bar, welfare] = ['bar@mail.example', world.personNamed('Wren Ito').email];
  const club = () => world.clubs.get('saltmarsh')!;
  // Sends one message to the named list and returns who received it. The outbox is emptied by
  // setting its length, because the world keeps adding to that same array; a new array here would
  // have to be assigned to the world.
  const readers = async (to: string) => {
    world.outbox.letters.length = 0;
    const form = {
      c: 'saltmarsh',
      to,
      recaptchaToken: localCaptchaToken('ContactWebMaster'),
      content: 'Hello',
    };
    expect(await post('/brivel/Websites/ContactWebMaster.do', new URLSearchParams(form))).toBe('sent');
    return world.outbox.letters.map((letter) => letter.to);
  };
  // Replaces the lists of receivers and keeps the club's other website settings. The club is
  // looked up each time, so the change applies to its current record.
  const name = (clubEmail: Record<string, string[]>) => {
    club().sitesData = { ...club().sitesData, clubEmail };
  };
  // The list with a blank entry comes first on purpose. For an unknown name such as 'drinks', the
  // server takes the first list with a real address, so it must pass over `empty` and choose
  // `bar`.
  name({ empty: [''], bar: [bar], welfare: [welfare] });
  // Thirty messages in a row must all arrive, since an address from the club's own settings is
  // passed on as a known address. A low daily limit for each receiver would break this.
  for (let message = 0; message < 30; message++) {
    expect(await readers('welfare')).toEqual([welfare]);
  }
  // The page was published before the club renamed this list.
  expect(await readers('drinks')).toEqual([bar]);
  // A former member still gets the messages until the club changes its list.
  world.leaveClub('saltmarsh', world.personNamed('Wren Ito').userAccountId);
  expect(await readers('welfare')).toEqual([welfare]);
  // The list exists but is empty, which differs from an unknown name. The server finds `welfare`,
  // gets no address from it and turns to the administrators, and does not fall back to `bar`.
  name({ bar: [bar], welfare: [] });
  const officer = world.personNamed(gwen).email;
  expect(await readers('welfare')).toEqual([officer]);
  // Without any list there is nothing to fall back to either, so the administrators are the
  // receivers again.
  name({});
  expect(await readers('general')).toEqual([officer]);
});

it('does not let one visitor use up the limit for other visitors’ messages', async () => {
  const { post } = await setUp();
  const recaptchaToken = localCaptchaToken('ContactWebMaster');
  const form = new URLSearchParams({ c: 'saltmarsh', to: 'general', recaptchaToken, content: 'Hello' });
  const write = (from: string) => post('/brivel/Websites/ContactWebMaster.do', form, '', from);
  const answers = new Set<unknown>();
  // A visitor can invent every address before the proxy’s own entry.
  for (let message = 0; message < 210; message++) {
    answers.add(await write(`10.0.0.${message}, 192.0.2.1`));
  }
  // A set keeps the order in which values were first added. So this shows that messages were sent
  // at first and that a refusal came later, without fixing the exact number at which the limit
  // applies.
  expect([...answers]).toEqual(['sent', 'error']);
  expect(await write('192.0.2.2')).toBe('sent');
});

it('sends a message for a coach without the app to the administrators', async () => {
  const { world, post, ask } = await setUp();
  const coach = world.personNamed('Oluwaseun Adébáyò-Fairweather');
  // This marks the coach as somebody who has never opened the app, so a letter can't reach the
  // coach and the message has to take the way to the administrators.
  coach.lastActive = -1;
  // Builds the value with which a contact link names its member: the account number, encrypted
  // with the configured key and written in base64. This mode takes no initialisation vector, hence
  // `null`, and gives the same result for the same number, so the test can compute what a page
  // would contain.
  const cipher = createCipheriv('aes-128-ecb', Buffer.from(Environment.contactEmailKey, 'base64'), null);
  const u = cipher.update(String(coach.userAccountId), 'utf8', 'base64') + cipher.final('base64');
  // The value has to appear in a published file, as it would in a contact card. Storing the card
  // again without it, further below, has the effect that the member can no longer be contacted
  // through it.
  publishedSite(world, 'saltmarsh').storeFiles([{ outputFilename: 'partials/card.ejs', content: `"${u}"` }]);
  const dataMap = JSON.stringify({ firstName: 'Ada', message: 'Hi!' });
  const form = { c: 'saltmarsh', u, recaptchaToken: localCaptchaToken('ContactUser'), dataMap };
  expect(await post('/brivel/Websites/ContactUser.do', new URLSearchParams(form))).toBe('sent');
  expect(world.outbox.letters).toContainEqual(
    expect.objectContaining({
      to: world.personNamed(gwen).email,
      subject: 'A message from the website for Oluwaseun Adébáyò-Fairweather',
    }),
  );
  // The coach has the app by now, but is no longer on the team whose page the visitor has open.
  coach.lastActive = Date.now();
  // Storing a file under the same name replaces its text, so no published card contains the value
  // any more. The coach could now be reached, which leaves the missing card as the reason why the
  // message still goes to the administrators.
  publishedSite(world, 'saltmarsh').storeFiles([{ outputFilename: 'partials/card.ejs', content: '' }]);
  world.outbox.letters.length = 0;
  expect(await post('/brivel/Websites/ContactUser.do', new URLSearchParams(form))).toBe('sent');
  expect(world.outbox.letters.map(({ to }) => to)).toEqual([world.personNamed(gwen).email]);
  // If the coach left without ever opening the club, the club does not learn his own name either.
  const place = world.membership('saltmarsh', coach.userAccountId)!;
  place.detailsTypedByClub = { ...coach, firstName: 'Olu', lastName: 'A.' };
  // The name typed by the club has to be set before this deletion, so that it is what the club
  // still knows about the former member. The next subject must use it and not the name from the
  // coach's own account.
  await ask(gwen, 'deleteContact', { targetUserAccountId: coach.userAccountId });
  expect(await post('/brivel/Websites/ContactUser.do', new URLSearchParams(form))).toBe('sent');
  expect(world.outbox.letters.at(-1)?.subject).toBe('A message from the website for Olu A.');
  // The answer is the same for a person whom the club never knew, so it does not reveal who is a member.
  const other = createCipheriv('aes-128-ecb', Buffer.from(Environment.contactEmailKey, 'base64'), null);
  // A cipher can't be used again after `final`, so this needs a new one. The account number
  // belongs to nobody, so no contact is found, the name is empty, and the subject loses its ' for
  // …' ending. The visitor still gets the answer 'sent'.
  form.u = other.update('999999', 'utf8', 'base64') + other.final('base64');
  expect(await post('/brivel/Websites/ContactUser.do', new URLSearchParams(form))).toBe('sent');
  expect(world.outbox.letters.at(-1)?.subject).toBe('A message from the website');
});

it('sends a visitor’s message for a child to the administrators', async () => {
  const { world, post } = await setUp();
  const sami = world.personNamed('Sami Haddad');
  // The child gets an email address so that a missing address can't be the reason why the message
  // goes elsewhere.
  sami.email = 'sami@club.example';
  const cipher = createCipheriv('aes-128-ecb', Buffer.from(Environment.contactEmailKey, 'base64'), null);
  const u = cipher.update(String(sami.userAccountId), 'utf8', 'base64') + cipher.final('base64');
  publishedSite(world, 'saltmarsh').storeFiles([{ outputFilename: 'partials/card.ejs', content: `"${u}"` }]);
  const dataMap = JSON.stringify({ firstName: 'Ada', message: 'Hi!' });
  const form = { c: 'saltmarsh', u, recaptchaToken: localCaptchaToken('ContactUser'), dataMap };
  expect(await post('/brivel/Websites/ContactUser.do', new URLSearchParams(form))).toBe('sent');
  // Comparing the full list of receivers also shows that the child did not get a copy.
  expect(world.outbox.letters.map(({ to }) => to)).toEqual([world.personNamed(gwen).email]);
});

it('removes a former coach from the team’s contacts, even on published pages', async () => {
  const { world, ask } = await setUp();
  const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!;
  // The label has to be looked up on each call. Removing a contact stores a new label object in
  // its place, so a reference that was kept from before would still show the old contacts.
  const label = () => labelsOf(world, 'saltmarsh').find(({ contactLabelId }) => contactLabelId === teamId)!;
  // Lists the account numbers of the contacts, in their order on the page. Without an argument, it
  // reads the club's current settings; with one, it reads the settings with which a page was
  // published.
  const contacts = (site = label().sitesData) =>
    site?.teamPage?.contacts?.map(({ userAccountId }) => userAccountId) ?? [];
  const wren = world.personNamed('Wren Ito').userAccountId;
  label().sitesData!.teamPage!.contacts!.push({ userAccountId: wren, title: 'Kit', canMessage: true });
  const [coach, ...others] = contacts();
  const url = `teams/team/${teamId}/home`;
  const site = publishedSite(world, 'saltmarsh');
  const teams = new Map([[teamId, label().sitesData]]);
  const files = [{ outputFilename: `${url}.ejs`, content: 'Our coaches' }];
  // The last argument records what the page was drawn from, including the team's settings at that
  // time. Removing a contact makes a changed copy and leaves the old object as it is, so the
  // published settings need their own update and are checked separately below.
  site.storeFiles(files, { startedAt: Date.now(), namedUserIds: new Set([coach!]), teams });
  const { addressLabelId } = world
    .membership('saltmarsh', coach!)!
    .roles.find((role) => role.teamId === teamId)!;
  // This ends only the coach's role on this team. The other contacts must keep their places, which
  // is why the whole lists are compared.
  await ask(gwen, 'unLabelUser', { targetUserId: coach, contactLabelId: teamId, addressLabelId });
  expect(contacts()).toEqual(others);
  expect(contacts(site.publishedDrawingOf(url)?.teams?.get(teamId))).toEqual(others);
  // A member who returns to the club does not return to the page.
  world.leaveClub('saltmarsh', wren);
  // Leaving the club names no particular team, so the person is removed from the contacts of all
  // its teams. The page itself was stored only once; its recorded settings must change without
  // publishing again.
  expect(contacts()).not.toContain(wren);
  expect(contacts(site.publishedDrawingOf(url)?.teams?.get(teamId))).not.toContain(wren);
});

it('sends a visitor’s message in the club’s language', async () => {
  const { world, post } = await setUp();
  const { userAccountId } = world.personNamed(gwen);
  const cipher = createCipheriv('aes-128-ecb', Buffer.from(Environment.contactEmailKey, 'base64'), null);
  const u = cipher.update(String(userAccountId), 'utf8', 'base64') + cipher.final('base64');
  publishedSite(world, 'saltmarsh').storeFiles([{ outputFilename: 'partials/card.ejs', content: `"${u}"` }]);
  const form = { firstName: 'Ada', lastName: 'Byron', email: 'ada@mail.example', phone: '', message: 'Hi!' };
  // Changes the club's country, sends the same message again and returns the text of the latest
  // letter. The country is read when a message is sent, so no restart is needed between the two
  // languages.
  const write = async (countryCode: string) => {
    Object.assign(world.clubs.get('saltmarsh')!, { countryCode });
    const recaptchaToken = localCaptchaToken('ContactUser');
    const fields = { c: 'saltmarsh', u, recaptchaToken, dataMap: JSON.stringify(form) };
    expect(await post('/brivel/Websites/ContactUser.do', new URLSearchParams(fields))).toBe('sent');
    return world.outbox.letters.at(-1)?.text;
  };
  // The text is the message, an empty line and then one line for each detail that was filled in.
  // The phone number is empty in this form, so it gets no line and no label.
  expect(await write('GB')).toContain('Hi!\n\nFrom: Ada Byron\nEmail: ada@mail.example');
  expect(await write('ES')).toContain('Hi!\n\nDe: Ada Byron\nCorreo: ada@mail.example');
  // Without an email address, the message goes to the mobile number as a text message. The
  // receiver of the letter is then the number itself.
  Object.assign(world.personNamed(gwen), { email: '', mobiles: [{ number: '+447700900123' }] });
  expect(await write('GB')).toContain('From: Ada Byron');
  expect(world.outbox.letters.at(-1)?.to).toBe('+447700900123');
});

// Each row has the old address as the club wrote it and the address that a browser asks for. They
// may differ in the slash at the end or in their encoding: `ñ` and `%C3%B1` are the same letter,
// since the latter are its two bytes in UTF-8.
it.each([
  ['/the-teams/', 'the-teams/'],
  ['/the-teams/', 'the-teams'],
  ['/nuestra%20peña', 'nuestra%20pe%C3%B1a'],
])('redirects the old address %s', async (from, asked) => {
  const { world, files } = await setUp();
  files.set('redirects.json', JSON.stringify({ saltmarsh: [{ from, to: '/about', status: 301 }] }));
  // By default, `fetch` would follow the redirect and report the status of the page it leads to.
  // In manual mode, the status 301 and the location can be seen.
  const { status, headers } = await fetch(`${world.origin}/sites/saltmarsh/${asked}`, { redirect: 'manual' });
  expect([status, headers.get('location')]).toEqual([301, '/sites/saltmarsh/about']);
});

it('distinguishes old addresses by their parameters, and does not redirect from an existing page', async () => {
  const { world, files } = await setUp();
  const rule = (from: string, to: string) => ({ from, to, status: 301 });
  // The rules cover old addresses that differ only in their parameters, one that is the home page
  // with a parameter, one for a page that may exist, and one that leads back to its own path.
  const rules = [
    rule('/page.php?id=1', '/about'),
    rule('/page.php?id=2&top=a%20b', '/contact'),
    rule('/cup.php?year=9', '/about'),
    rule('/?p=7', '/contact'),
    rule('/about?old=1', '/contact'),
    rule('/gone?old=1', '/gone'),
  ];
  files.set('redirects.json', JSON.stringify({ saltmarsh: rules }));
  // Returns where an address leads, without the site's prefix, or the status if the answer has no
  // location. So a number in the result means that nothing was redirected.
  const lead = async (asked: string) => {
    const { status, headers } = await fetch(`${world.origin}/sites/saltmarsh/${asked}`, {
      redirect: 'manual',
    });
    return headers.get('location')?.replace('/sites/saltmarsh', '') ?? status;
  };
  expect(await lead('page.php?id=1')).toBe('/about');
  // The rule has `a%20b` and the request `a+b`. Both mean 'a b' in a query, so parameters have to
  // be compared after decoding.
  expect(await lead('page.php?id=2&top=a+b')).toBe('/contact');
  expect(await lead('?p=7')).toBe('/contact');
  expect(await lead('about?old=1')).toBe('/contact');
  // Social networks add the parameter `fbclid` when somebody shares a link.
  expect(await lead('page.php?fbclid=x&id=1')).toBe('/about');
  // Only one old page had this path.
  expect(await lead('cup.php?year=9&from=mail')).toBe('/about');
  const { redirects } = publishedSite(world, 'saltmarsh');
  // Two old pages had the first path, and the second one would redirect to itself.
  expect(['/page.php', '/gone'].map((path) => redirects?.get(path))).toEqual([undefined, undefined]);
  // The page is stored only now, because the earlier check needs the address to be without one.
  // With other parameters, the single rule for this path would lead to /contact, just as `cup.php`
  // leads to /about above, but an existing page comes first.
  publishedSite(world, 'saltmarsh').storeFiles([{ outputFilename: 'about.ejs', content: 'About us' }]);
  expect(await lead('about?from=mail')).toBe(200);
});

it('redirects from a page’s former address, even if nobody has seen the page there', async () => {
  const { world } = await setUp();
  const { pages } = sitesOf(world).get(world.clubs.get('saltmarsh')!.dravoVoucherId)!;
  const about = [...pages.values()].find(({ url }) => url === 'about')!;
  // Moves the page by changing the stored record directly. Its former address is known only from
  // `formerUrls`, as no file was ever published under it in this test.
  Object.assign(about, { url: 'ourStory', data: { ...about.data, formerUrls: ['about'] } });
  const { headers } = await fetch(`${world.origin}/sites/saltmarsh/about`, { redirect: 'manual' });
  expect(headers.get('location')).toBe('/sites/saltmarsh/ourStory');
});

it('loads a picture from another site only if a club’s website shows it', async () => {
  const { get, files } = await setUp();
  const asked: string[] = [];
  // Takes the place of the real request, so the test needs no network and can record which
  // addresses are asked for. The answer is a stream with a status and headers, as Node's own would
  // be, and the returned emitter lets the caller attach its listeners as it would to a real
  // request.
  vi.spyOn(https, 'get').mockImplementation(((address: URL, _: object, answer: (found: object) => void) => {
    asked.push(address.href);
    const found = Object.assign(Readable.from([Buffer.from('picture')]), {
      statusCode: 200,
      headers: { 'content-type': 'image/png' },
    });
    answer(found);
    return new EventEmitter();
  }) as never);
  onTestFinished(() => void vi.restoreAllMocks());
  // The space matters here. Decoding the proxy's query turns `%20` into a space, while the
  // website's file and the outgoing request both contain `%20`, so the comparison must not fail
  // over this difference.
  const shown = 'https://old.example/our%20team.png';
  files.set('about_template_9.json', JSON.stringify({ imgUrl: shown }));
  const proxy = (address: string) => get(`/brivel/proxy/imgProxy.jsp?imgURL=${address}`);
  expect(await proxy(shown)).toBe(200);
  expect(await proxy('https://old.example/another.png')).toBe(404);
  // The second picture must be refused before anything is requested. A 404 alone could also come
  // from a request that was made and failed.
  expect(asked).toEqual([shown]);
});

it('tells webmasters what a member suggests for the home page', async () => {
  const { ask } = await setUp();
  const websiteFeature = { websiteFeatureId: -1, title: 'Quiz night', contentType: 'article' };
  await ask('Wren Ito', 'requestFeature', { websiteFeature });
  // Returns one entry for each notification. Those that aren't about a feature give `undefined`,
  // which does not disturb the search for a title.
  const titles = async (name: string) => {
    const { unviewedNotifications } = await ask(name, 'unviewedNotifications', {});
    return unviewedNotifications.map(
      (one: { websiteFeature?: { title: string } }) => one.websiteFeature?.title,
    );
  };
  expect(await titles(gwen)).toContain('Quiz night');
  expect(await titles('Noor Haddad')).not.toContain('Quiz night');
});

it('accepts publishing requests only with a valid pass for the site', async () => {
  const { world, hashOf, post, write } = await setUp();
  // Issues a pass directly, without asking the server whether this person should have one. It
  // lasts a minute unless another end is given; 0 lies long in the past and gives an expired pass.
  const pass = (name: string, club: string, until = Date.now() + MINUTE_MS) => {
    const { userAccountId } = world.personNamed(name);
    return world.issuePass({ purpose: 'site', userAccountId, club, expiresAt: until });
  };
  const publish = (route: string) => JSON.stringify({ publishPost: { publishUrls: [route] } });
  const own = pass(gwen, 'saltmarsh');
  // These are no credential, the credential that the administrator uses elsewhere, a pass for
  // another club and an expired pass. Each differs from a valid pass in one respect, and 403 must
  // follow for both addresses.
  for (const credential of ['', hashOf(gwen), pass(gwen, 'tern'), pass(gwen, 'saltmarsh', 0)]) {
    expect(await post('/sites/saltmarsh/publish', publish('page=/'), credential)).toBe(403);
    expect(await post('/sites/saltmarsh/favicon', '', credential)).toBe(403);
  }
  const noor = pass('Noor Haddad', 'saltmarsh');
  expect(await post('/sites/saltmarsh/publish', publish('page=/'), noor)).toBe(403);
  // Asks the rule itself instead of the server, so that allowed routes can be checked without
  // drawing a page.
  const may = (route: string) =>
    canPublish(world, world.passFor(noor), 'saltmarsh', [parseRenderTarget(new URLSearchParams(route))]);
  for (const route of ['page=events/event/1&np=true', 'page=news', 'partial=partials%2FlatestNews.ejs']) {
    expect(may(route), route).toBe(true);
  }
  // Several of these mix something allowed with something that isn't. In the first one,
  // `page=news` is only the value of `x`, because a parameter ends its name at the first equals
  // sign; the page is still `about`. Two values for the same parameter are refused, so that the
  // check and the drawing can't pick different ones.
  for (const route of [
    'page=about&x=page=news&',
    'page=events/x&partial=partials/menu.ejs',
    'page=events/reports/1',
    '',
    'page=about&page=news',
    'partial=partials/latestNews.ejs&partial=partials/menu.ejs',
  ]) {
    expect(may(route), route).toBe(false);
  }
  expect(await post('/sites/saltmarsh/fetchRedirects', '{}', noor)).toBe(403);
  // The same request works with the webmaster's pass, so the refusal above was about the member
  // and not about the request.
  expect(await post('/sites/saltmarsh/fetchRedirects', '{}', own)).toBe('{}');
  // Files are accepted only from pages that the server has drawn itself.
  const files = JSON.stringify([{ outputFilename: 'index.ejs', content: '<% process.exit() %>' }]);
  for (const credential of ['', hashOf(gwen), own]) {
    expect(await post('/sites/saltmarsh/files', files, credential)).toBe(404);
  }
  // A pass that was given to another host does not work here.
  expect(await write('menu.json', own)).toBe('error');
});

it('tells devices with open news only about changes that the news shows', async () => {
  const { world, ask } = await setUp();
  const pages = sitesOf(world).get(world.clubs.get('saltmarsh')!.dravoVoucherId)!.pages;
  const { sitesPageId } = [...pages.values()].find(
    ({ template, data }) => template === 'News article' && data.isDraft,
  )!;
  const told = vi.fn();
  // Counts only the messages about saved pages. Other messages to devices may be sent during the
  // same request and must not change the result.
  world.sendPush = ({ method }) => method === 'saveSitesPage' && told();
  // The order of these rows matters, since each one continues with the page as the previous one
  // left it. A draft's new title is told to nobody, while the same kind of change counts once the
  // page is live. Turning it into a draft again is told as well, because the page then disappears
  // from the news.
  const changes: [what: string, fields: Partial<SitePage>, data: object, isTold: boolean][] = [
    ['a draft', { title: 'Mud' }, {}, false],
    ['it goes live', {}, { isDraft: false }, true],
    ['its text goes on', {}, { srcUrl: 'news_template_2' }, false],
    ['another title', { title: 'More mud' }, {}, true],
    ['it is a draft again', {}, { isDraft: true }, true],
  ];
  for (const [what, fields, data, isTold] of changes) {
    told.mockClear();
    // The page is read again for each row, because saving may have replaced the stored object. The
    // data is merged separately; otherwise a row that changes only `isDraft` would drop the page's
    // other data.
    const page = pages.get(sitesPageId)!;
    await ask(gwen, 'saveSitesPage', { sitesPage: { ...page, ...fields, data: { ...page.data, ...data } } });
    expect([what, told.mock.calls.length]).toEqual([what, isTold ? 1 : 0]);
  }
});

it('shows each page, its text and its record only to its intended readers', async () => {
  const { world, hashOf, get, write, ask } = await setUp();
  const coach = 'Oluwaseun Adébáyò-Fairweather';
  const { dravoVoucherId } = world.clubs.get('saltmarsh')!;
  const site = sitesOf(world).get(dravoVoucherId)!;
  const draft = [...site.pages.values()].find(({ data }) => data.isDraft)!;
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!.teamId;
  const { eventFixtureId } = [...eventsOf(world)('saltmarsh').values()].find(
    ({ contactLabelIds, eventType }) => eventType === 'Fixture' && contactLabelIds.includes(team),
  )!;
  const url = `events/reports/${eventFixtureId}`;
  const srcUrl = `${url}_template_1`;
  // The file claims the author 7, and the page saved next claims the administrator as its author.
  // Both claims are false, and the checks near the end expect the coach's own account number in
  // both places.
  await write(`${srcUrl}.json`, hashOf(coach), JSON.stringify({ authorId: 7, subPages: [] }));
  const report = { ...draft, sitesPageId: -1, uuid: 'r1', url, template: 'News article', title: 'Muddy' };
  const data = { srcUrl, eventFixtureId, tags: [], isDraft: false, visible: 'public' as const };
  const authorId = world.personNamed(gwen).userAccountId;
  await ask(coach, 'saveSitesPage', { sitesPage: { ...report, authorId, data } });
  // Another member who starts a report on the same match at that moment continues the same report.
  const second = { sitesPage: { ...report, uuid: 'r2', authorId, data } };
  expect((await ask(gwen, 'saveSitesPage', second)).sitesPage).toMatchObject({ uuid: 'r1', title: 'Muddy' });
  // Looks for a page in the list that the server sends to this member, and returns it so that its
  // fields can be checked too. `undefined` means that the page was held back.
  const isSent = async (name: string, asked: string) => {
    const options = { editedSince: -1, previousId: -1, userId: -1, contactLabelIds: [], template: null };
    const { sitesPages } = await ask(name, 'findSitesPages', { options });
    return (sitesPages as SitePage[]).find((page) => page.url === asked);
  };
  const readers: [string, isDraft: boolean, isReport: boolean][] = [
    [gwen, true, true],
    [coach, false, true],
    ['Noor Haddad', false, true],
    ['Mateusz Łuczak', false, false],
    ['Priyanka Venkataraghavan', false, false],
  ];
  for (const [name, readsDraft, readsReport] of readers) {
    const status = (of: string) => get(`/brivel/websites/${dravoVoucherId}/${of}.json`, hashOf(name));
    const sent = [!!(await isSent(name, draft.url)), !!(await isSent(name, url))];
    expect([name, ...sent]).toEqual([name, readsDraft, readsReport]);
    // The text lies in a separate file, so hiding a page from the list is not enough. Whoever
    // can't see the page must get 404 for its file as well.
    const texts = [await status(draft.data.srcUrl!), await status(srcUrl)];
    expect([name, ...texts]).toEqual([name, readsDraft ? 200 : 404, readsReport ? 200 : 404]);
  }
  // Team news is visible to the team once it is no longer a draft.
  const roles = world.membership('saltmarsh', world.personNamed('Mateusz Łuczak').userAccountId)!.roles;
  const news = { ...draft, contactLabelIds: [team], data: { ...draft.data, visible: 'teamOnly' as const } };
  for (const [isDraft, isOnTeam, isRead] of [
    [false, false, false],
    [false, true, true],
    [true, true, false],
  ] as const) {
    site.pages.set(draft.sitesPageId, { ...news, data: { ...news.data, isDraft } });
    // Takes all roles out of the membership's own array and keeps them for later. Emptying that
    // array instead of replacing it makes the change visible to the server.
    const own = roles.splice(0);
    if (isOnTeam) {
      roles.push({ ...own[0]!, teamId: team });
    }
    expect([isDraft, isOnTeam, !!(await isSent('Mateusz Łuczak', draft.url))]).toEqual([
      isDraft,
      isOnTeam,
      isRead,
    ]);
    // Puts the real roles back. If the temporary role was added, it is the one entry that gets
    // removed; if the array is empty, there is nothing to remove and the roles are only inserted.
    roles.splice(0, 1, ...own);
  }
  // The checks below use the draft as it was, so the team news must not stay in its place.
  site.pages.set(draft.sitesPageId, draft);
  expect(await get(`/brivel/websites/${dravoVoucherId}/menu.json`)).toBe(200);
  expect(await get(`/brivel/websites/${dravoVoucherId}/site-images.json`)).toBe(404);
  expect(await get(`/brivel/websites/${dravoVoucherId}/leaderboard.json`)).toBe(404);

  // The report keeps its author’s name and can’t replace another file.
  const { userAccountId } = world.personNamed(coach);
  expect((await isSent(coach, url))?.authorId).toBe(userAccountId);
  expect(JSON.parse(site.files.get(`${srcUrl}.json`)!).authorId).toBe(userAccountId);
  // With this `srcUrl`, the text of the report would be `menu.json`, and saving the report could
  // then reach the site's menu.
  const menu = { sitesPage: { ...report, authorId, data: { ...data, srcUrl: 'menu' } } };
  expect(await ask(coach, 'saveSitesPage', menu)).toContain('doesn’t belong to the report');

  // The authors can publish the report only once it is public, and nothing else.
  const publish = (page: SitePage) => ask(coach, 'setPagesPublished', { sitesPageIds: [page.sitesPageId] });
  const written = [...site.pages.values()].find((page) => page.url === url)!;
  // The coach asked for a public report when saving it, but this first attempt is still refused.
  // The test then makes the stored page public itself, and the same request succeeds.
  expect(await publish(written)).toContain('Only the club');
  site.pages.set(written.sitesPageId, { ...written, data: { ...written.data, visible: 'public' } });
  expect(await publish(written)).toEqual({ sitesPages: [written.sitesPageId] });
  expect(await publish(draft)).toContain('Only the club');
});

it('hides an event’s page from visitors after the event is deleted or the club stops showing events', async () => {
  const { world, get, ask } = await setUp();
  const match = [...eventsOf(world)('saltmarsh').values()].find(({ eventType }) => eventType === 'Fixture')!;
  const url = `events/event/${match.eventFixtureId}`;
  const files = [`${url}.ejs`, '404.ejs'].map((outputFilename) => ({ outputFilename, content: 'A page' }));
  publishedSite(world, 'saltmarsh').storeFiles(files);
  const { sitesContent } = world.clubs.get('saltmarsh')!.sitesData!;
  expect(await get(`/sites/saltmarsh/${url}`)).toBe(200);
  // The website's settings are changed in place, and the page's file stays stored throughout. So
  // the changing answers show that the server decides on each request whether the page may be
  // seen.
  sitesContent!.publishedEvents = false;
  expect(await get(`/sites/saltmarsh/${url}`)).toBe(404);
  // Anyone with a shared link can still open the page.
  sharedEventIdsOf(world).add(match.eventFixtureId);
  expect(await get(`/sites/saltmarsh/${url}`)).toBe(200);
  sitesContent!.publishedEvents = true;
  // A committee’s event is not public, but can be opened through a shared link.
  const { teamId } = world.teamsOf('saltmarsh').find(({ kind }) => kind === 'group')!;
  // The event now belongs to a committee only. It is still in the set of shared events, so the
  // page opens, and it disappears once that set is cleared.
  eventsOf(world)('saltmarsh').set(match.eventFixtureId, { ...match, contactLabelIds: [teamId] });
  expect(await get(`/sites/saltmarsh/${url}`)).toBe(200);
  sharedEventIdsOf(world).clear();
  expect(await get(`/sites/saltmarsh/${url}`)).toBe(404);
  // The committee’s quiz night may be shown on the home page.
  const [activated, expiry] = [Date.now(), Date.now() + MINUTE_MS];
  const asked = { websiteFeatureId: -1, title: 'Quiz', pageUrl: url, activated, denied: -1, expiry };
  const { websiteFeature } = await ask(gwen, 'requestFeature', { websiteFeature: asked });
  expect(await get(`/sites/saltmarsh/${url}`)).toBe(200);
  // Sends the saved feature back with an end that equals its beginning, so it is over at once.
  // Using the returned object keeps its number, which makes this a change and not a second
  // feature.
  await ask(gwen, 'requestFeature', { websiteFeature: { ...websiteFeature, expiry: activated } });
  expect(await get(`/sites/saltmarsh/${url}`)).toBe(404);
  // Restores the public match and checks that the page is visible again. Without this, the 404
  // after the deletion could just as well come from the committee.
  eventsOf(world)('saltmarsh').set(match.eventFixtureId, match);
  expect(await get(`/sites/saltmarsh/${url}`)).toBe(200);
  await ask(gwen, 'deleteEvent', { eventFixtureId: match.eventFixtureId });
  expect(await get(`/sites/saltmarsh/${url}`)).toBe(404);
});

it('draws the home page again as soon as a featured story has expired', async () => {
  // Only the date is replaced, so that the server's real timers and connections keep working. The
  // test starts at noon and moves ahead by a minute, so the day can't change in between.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date().setHours(12, 0, 0) });
  onTestFinished(() => void vi.useRealTimers());
  const { world, get, ask } = await setUp();
  // No page is really drawn. The spy only records whether the server asked for a drawing.
  const render = vi.spyOn(rendererOf(world), 'render').mockResolvedValue(undefined);
  const [activated, expiry] = [Date.now(), Date.now() + MINUTE_MS];
  const websiteFeature = {
    websiteFeatureId: -1,
    title: 'Closed today',
    pageUrl: 'closed',
    activated,
    expiry,
  };
  await ask(gwen, 'requestFeature', { websiteFeature });
  vi.setSystemTime(expiry - 2000);
  // The home page is stored two seconds before the story ends, so it is up to date at first. One
  // second before the end, a request must not draw it again; at the exact moment of the end, it
  // must.
  publishedSite(world, 'saltmarsh').storeFiles([{ outputFilename: 'index.ejs', content: 'Home' }]);
  vi.setSystemTime(expiry - 1000);
  await get('/sites/saltmarsh');
  expect(render).not.toHaveBeenCalled();
  vi.setSystemTime(expiry);
  await get('/sites/saltmarsh');
  expect(render).toHaveBeenCalledOnce();
});

it('keeps a page locked only while the person who locked it may still save it', async () => {
  const { world, hashOf, files, ask } = await setUp();
  const { userAccountId } = world.personNamed('Maëlle Kowalczyk');
  const file = 'about_template_1.json';
  // Adds the lock to the existing file and keeps its other contents. The holder is a webmaster at
  // this point, so the lock counts.
  files.set(file, JSON.stringify({ ...JSON.parse(files.get(file)!), lockUserId: userAccountId }));
  // Reads the file as the administrator would in the editor. The `get` helper returns only a
  // status, and here the contents are needed.
  const held = async () => {
    const headers = { authorization: `Bearer ${hashOf(gwen)}` };
    const folder = world.clubs.get('saltmarsh')?.dravoVoucherId;
    const answer = await fetch(`${world.origin}/brivel/websites/${folder}/${file}`, { headers });
    return ((await answer.json()) as { lockUserId?: number }).lockUserId;
  };
  expect(await held()).toBe(userAccountId);
  const { addressId } = world.membership('saltmarsh', userAccountId)!;
  const target = { addressId, addressBookId: 101, targetUserAccountId: userAccountId };
  // Takes the role of webmaster away without touching the file. The lock then has to be missing
  // from the answer, or nobody else could edit the page.
  await ask(gwen, 'updateProfile', { ...target, updateFields: { address: { isWebmaster: false } } });
  expect(await held()).toBeUndefined();
});

it('lets coaches add pictures to the site’s library and delete only their own', async () => {
  const { hashOf, write, files } = await setUp();
  const coach = hashOf('Oluwaseun Adébáyò-Fairweather');
  const uuids = () =>
    (JSON.parse(files.get('site-images.json')!) as { uuid: string }[]).map(({ uuid }) => uuid);
  const before = uuids();
  // The coach sends a list with only one picture, yet the others must stay: the server may not
  // take their absence as a wish to delete them. The claimed uploader 7 must not matter either, as
  // the coach can delete this picture in the next step.
  await write('site-images.json', coach, JSON.stringify([{ uuid: 'own', uploadedById: 7 }]));
  expect(uuids()).toEqual([...before, 'own']);
  await write('site-images.json', coach, '[]');
  expect(uuids()).toEqual(before);
  // For the webmaster, the same empty list does remove the pictures of other people.
  await write('site-images.json', hashOf(gwen), '[]');
  expect(uuids()).toEqual([]);
});

it('deletes a picture that was deleted from the library as soon as no page shows it any more', async () => {
  const { world, hashOf, get, write } = await setUp();
  const webmaster = hashOf(gwen);
  const site = publishedSite(world, 'saltmarsh');
  const path = 'websites/1/sami-1735829000000.jpeg';
  storageOf(world).save(path, 'image/jpeg', '');
  const imgUrl = `/storage/${path}`;
  const page = { outputFilename: 'team.ejs', content: `<img src="${imgUrl}">` };
  // The picture is now used in three places: this published page, the library and the file
  // `about.json`. The steps below remove these uses one after the other, and the picture may go
  // only with the last one.
  site.storeFiles([page]);
  await write('site-images.json', webmaster, JSON.stringify([{ uuid: 'sami', imgUrl }]));
  await write('about.json', webmaster, JSON.stringify({ imgUrl }));

  await write('site-images.json', webmaster, '[]');
  expect(await get(imgUrl)).toBe(200);
  // No saved file shows the picture any more, but visitors still see it on the page that was
  // published earlier.
  await write('about.json', webmaster, '{}');
  expect(await get(imgUrl)).toBe(200);
  site.storeFiles([{ ...page, content: '' }]);
  // This changes nothing in the file. It gives the server another save after the published page
  // has lost the picture, and the picture is expected to be gone afterwards.
  await write('about.json', webmaster, '{}');
  expect(await get(imgUrl)).toBe(404);
});

it('uses the club’s language if it has no website, and lists only existing pages in the sitemap', async () => {
  const server = await serve();
  onTestFinished(() => server.close());
  const { world, url } = server;
  // The title contains markup, so the page has to escape it. It is enough to escape `&` and `<`,
  // which is why the expected text still has a plain `>`.
  Object.assign(world.clubs.get('hollowood')!, { countryCode: 'MX', title: 'Uno & <b>Dos</b>' });
  const answer = await fetch(`${url}/sites/hollowood`);
  const text = await answer.text();
  expect(answer.status).toBe(404);
  expect(text).toContain('<html lang="es"');
  expect(text).toContain('Aún no hay web');
  expect(text).toContain('Uno &amp; &lt;b>Dos');

  // Both teams start out with a public page, and then one of them is hidden. The demo data must
  // contain at least two such teams for this test.
  const [first, second] = labelsOf(world, 'saltmarsh').filter(({ sitesData }) => sitesData?.public);
  second!.sitesData!.public = false;
  const sitemap = await (await fetch(`${url}/sites/saltmarsh/sitemap.xml`)).text();
  expect(sitemap).toContain(`teams/team/${first!.contactLabelId}/calendar<`);
  expect(sitemap).not.toContain(`teams/team/${first!.contactLabelId}/squad<`);
  expect(sitemap).not.toContain(`teams/team/${second!.contactLabelId}`);
});

it('keeps the changes of two people to the same page, and reports if the page was deleted', async () => {
  const world = new World();
  // Unlike the `ask` helper of `setUp`, this one rejects when a request is refused, so the
  // refusals below are checked with `rejects`.
  const ask = requestSender(world);
  const other = 'Maëlle Kowalczyk';
  const { pages } = sitesOf(world).get(world.clubs.get('saltmarsh')!.dravoVoucherId)!;
  const before = [...pages.values()].find(({ url }) => url === 'about')!;
  const now = () => pages.get(before.sitesPageId)!;
  // `known` is the version that the person had open. It is sent along as `before`, so the server
  // can tell what this person changed from what merely looks different because somebody else saved
  // first. By default, it is the original version, as if the page had been open since the start.
  const save = (name: string, changes: Partial<SitePage>, known = before) =>
    ask(name, 'saveSitesPage', { sitesPage: { ...known, ...changes }, before: known });

  await save(other, { url: 'about-us', data: { ...before.data, tabColour: 'red' } });
  // This save still contains the old address and no tab colour, because it is based on the
  // original version. The result must have the address and colour from the first save as well as
  // the title and icon from this one.
  await save(gwen, { title: 'Our story', data: { ...before.data, icon: 'star' } });
  expect(now()).toMatchObject({
    url: 'about-us',
    title: 'Our story',
    data: { tabColour: 'red', icon: 'star', srcUrl: before.data.srcUrl },
  });

  await save(other, { deleted: Date.now() }, now());
  // This change is based on a version from before the deletion, so it must not bring the page back
  // unnoticed. The next save knows about the deletion and restores the page on purpose with
  // `deleted: -1`.
  await expect(save(gwen, { title: 'Our long story' })).rejects.toThrow('Somebody has deleted this page');
  expect(now().title).toBe('Our story');
  await save(gwen, { title: 'Our long story', deleted: -1 }, now());
  expect(now()).toMatchObject({ title: 'Our long story', deleted: -1, url: 'about-us' });

  // A page with the number -1 is a new one. It can't take the address `about-us` while the
  // existing page uses it.
  const fresh = { ...before, sitesPageId: -1, uuid: 'another', url: 'about-us' };
  await expect(ask(gwen, 'saveSitesPage', { sitesPage: fresh })).rejects.toThrow('another page');

  // A deleted page gives its address free, so the new page can now be saved there. From then on,
  // the old page can return only under another address.
  await save(other, { deleted: Date.now() }, now());
  await ask(gwen, 'saveSitesPage', { sitesPage: fresh });
  await expect(save(other, { deleted: -1 }, now())).rejects.toThrow('another page');
  await save(other, { deleted: -1, url: 'about-before' }, now());
  expect(now()).toMatchObject({ deleted: -1, url: 'about-before' });
});

it('shows a helpful page for an address without a club or website', async () => {
  const server = await serve();
  onTestFinished(() => server.close());
  const get = async (club: string, language: string) => {
    const answer = await fetch(`${server.url}/sites/${club}`, { headers: { 'accept-language': language } });
    return { status: answer.status, text: await answer.text() };
  };
  // The flag `s` lets the dots match line breaks too, so the three parts may stand on different
  // lines of the page, but they must come in this order.
  expect(await get('nowhere', 'es')).toMatchObject({
    status: 404,
    text: expect.stringMatching(/lang="es".*No hemos encontrado este club.*href="http.*Abrir la app/s),
  });
  const { world } = server;
  // The new club is a copy with a `dravoVoucherId` of its own, so the website of the copied club
  // isn't found for it. The club exists, which is why the page has a different text from the one
  // for an unknown club.
  world.clubs.set('today', { ...world.clubs.get('tern')!, club: 'today', dravoVoucherId: 4711 });
  expect(await get('today', 'en')).toMatchObject({
    status: 404,
    text: expect.stringContaining('No website yet'),
  });
});

it('shows people in the waiting room only the club’s public pages', async () => {
  const world = new World();
  const dispatcher = new RequestDispatcher(world);
  // Returns which kinds of news the person is sent, not how many. Comparing the whole set shows
  // two things at once: something public arrives, and nothing else does for the person who is
  // still waiting. The administrator's result proves that other news exists.
  const visible = async (name: string) => {
    const { userAccountId } = world.personNamed(name);
    const who = {
      userAccountId,
      userHash: world.sharedCredentialOf(userAccountId),
      metadata: { uuid: name },
    };
    const options = {
      editedSince: -1,
      previousId: -1,
      userId: -1,
      contactLabelIds: [],
      template: 'News article',
    };
    const text = await dispatcher.answer({ method: 'findSitesPages', club: 'saltmarsh', options, ...who });
    const { sitesPages } = JSON.parse(text ?? '').responseData as { sitesPages: SitePage[] };
    return new Set(sitesPages.map((page) => (isPublicPage(page) ? 'public' : 'other')));
  };
  expect(await visible('Gwenllian Prys-Abercrombie')).toEqual(new Set(['public', 'other']));
  expect(await visible('Priyanka Venkataraghavan')).toEqual(new Set(['public']));
});

it('removes a deleted document from all pages, online and in the editor', async () => {
  const { world, files, ask, write, hashOf } = await setUp();
  const { siteDocs } = (await ask(gwen, 'findSiteDocs', {})) as { siteDocs: SiteDocument[] };
  const [gone, stays] = siteDocs;
  // Makes the text of a page with one block of documents for each argument. The blocks are
  // numbered from 0, so `text([gone], [gone, stays])` has block 0 with one document and block 1
  // with two.
  const text = (...documents: unknown[][]) => {
    const blocks = documents.map((blockData, id) => ({ id, type: 'DOCUMENTS', blockData }));
    return JSON.stringify({ layout: 'DIY', subPages: [{ id: 'one', blocks }] });
  };
  // The first file was written by a member who may only write reports.
  const broken = JSON.stringify({ subPages: [null, { blocks: [null, 5] }], link: gone!.docSourceUrl });
  // The link in this text matches the document, while its blocks are null or numbers. Deleting the
  // document must cope with such a file and still correct the other pages.
  files.set('broken.json', broken);
  files.set('lights.json', text([gone], [gone, stays]));
  const site = publishedSite(world, 'saltmarsh');
  const origin = { startedAt: Date.now(), namedUserIds: new Set<number>(), text: text([stays], [gone]) };
  site.storeFiles([{ outputFilename: 'lights.ejs', content: 'Lights' }], origin);
  expect(site.isPageOutdated('lights')).toBe(false);
  await ask(gwen, 'deleteSiteDoc', { id: gone!.id });
  // Block 0 contained only the deleted document, so it must be gone completely, and the block with
  // the remaining document moves to the front. That block still has the number 1, so only its
  // documents are compared.
  const [left] = JSON.parse(files.get('lights.json')!).subPages[0].blocks;
  expect(left.blockData).toEqual([stays]);
  // The published page keeps its own record of the text it was drawn from. There the block with
  // the remaining document came first, so the whole text equals that of a page with this one
  // block.
  expect(site.publishedDrawingOf('lights')?.text).toBe(text([stays]));
  expect(site.isPageOutdated('lights')).toBe(true);
  // Another webmaster had the page open and saves it with the deleted document.
  await write('/lights.json', hashOf('Maëlle Kowalczyk'), text([gone, stays], [gone]));
  // The save is accepted, but the deleted document is taken out again and the block that contained
  // nothing else is dropped. Otherwise, an editor that was open during the deletion would bring
  // the document back.
  expect(files.get('lights.json')).toBe(text([stays]));
});

it('updates a renamed team in the menu, except for titles that the webmaster chose', async () => {
  const { world, files, ask } = await setUp();
  const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!;
  const page = `teams/team/${teamId}`;
  const entry = (anchorText: string, subMenuItems?: unknown[]) => ({ anchorText, page, subMenuItems });
  // All three entries lead to the same team. Only the one whose title is the team's old name may
  // be renamed; the other two have titles that somebody chose.
  const menu = { mainMenu: [entry('Where Ada plays', [entry('Women’s 2nds')]), entry('Join in')] };
  files.set('menu.json', JSON.stringify(menu));
  const site = publishedSite(world, 'saltmarsh');
  const origin = { startedAt: Date.now(), namedUserIds: new Set<number>(), menu: JSON.stringify(menu) };
  site.storeFiles([{ outputFilename: 'partials/menu.ejs', content: '' }], origin);
  // The team's page includes the menu as a separate part. This is how the server can know that a
  // change of the menu concerns this page too.
  const content = `<%- include(viewPath + 'partials/menu.ejs' ) %>`;
  site.storeFiles([{ outputFilename: `${page}/squad.ejs`, content }], origin);

  await ask(gwen, 'saveUpdateContactLabel', { contactLabelId: teamId, name: 'Women’s Reserves' });
  const [above, other] = JSON.parse(files.get('menu.json')!).mainMenu;
  // The upper entry keeps its title but gets a new time of editing, because an entry below it has
  // changed. The entry 'Join in' must stay exactly as it was, without such a time.
  expect(above).toMatchObject({ anchorText: 'Where Ada plays', lastEditedTimestamp: expect.any(Number) });
  expect(above.subMenuItems).toMatchObject([{ anchorText: 'Women’s Reserves' }]);
  expect(other).toEqual(entry('Join in'));
  expect(site.menu).toContain('Women’s Reserves');
  // The published copy of the menu has been renamed as well, so the part that was drawn from the
  // old one is outdated, and so is the page that includes it.
  expect(site.findOutdatedParts(`${page}/squad`)).toEqual(['partials/menu.ejs']);
  expect(site.isPageOutdated(`${page}/squad`)).toBe(true);
});

it('draws a team’s page again after a member was removed from the team', async () => {
  const { world, ask } = await setUp();
  const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!;
  const player = world.members('saltmarsh').find(({ roles }) => roles.some((one) => one.teamId === teamId))!;
  const site = publishedSite(world, 'saltmarsh');
  const url = `teams/team/${teamId}/squad`;
  site.storeFiles([{ outputFilename: `${url}.ejs`, content: 'The squad' }]);
  // The page has to be up to date before the removal. Otherwise, the last check could succeed for
  // another reason.
  expect(site.isPageOutdated(url)).toBe(false);
  const { addressLabelId } = player.roles.find((one) => one.teamId === teamId)!;
  await ask(gwen, 'unLabelUser', { addressLabelId });
  expect(site.isPageOutdated(url)).toBe(true);
});

it('shows a match’s scorecard to people who can see the match, and visitor numbers to webmasters', async () => {
  const { world, hashOf, get, files, ask } = await setUp();
  const coach = 'Oluwaseun Adébáyò-Fairweather';
  const otters = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!.teamId;
  const events = eventsOf(world)('saltmarsh');
  const match = [...events.values()].find(
    ({ eventType, contactLabelIds }) => eventType === 'Fixture' && contactLabelIds.includes(otters),
  )!;
  // As a draft, the match is hidden from people outside its team's staff, so the scorecard can be
  // tested with people who can't see the match. The scorecard follows the match, while
  // `notes.json` belongs to no match and is for webmasters.
  const publishOptions = { ...match.publishOptions, draftEvent: true };
  events.set(match.eventFixtureId, { ...match, publishOptions });
  const name = `events/${match.eventFixtureId}/scorecard.json`;
  files.set(name, '{}');
  files.set('notes.json', '{}');
  const { dravoVoucherId } = world.clubs.get('saltmarsh')!;
  const status = (file: string, who: string) =>
    get(`/brivel/websites/${dravoVoucherId}/${file}`, who && hashOf(who));
  expect([await status(name, ''), await status(name, 'Wren Ito'), await status(name, coach)]).toEqual([
    404, 404, 200,
  ]);
  expect([await status('notes.json', ''), await status('notes.json', gwen)]).toEqual([404, 200]);

  // Asks for the visitor numbers with the person's own site pass, or without one for an empty
  // name. An ordinary member gets a pass too, but it isn't enough for this address.
  const visits = async (who: string) =>
    get('/sites/saltmarsh/_traffic', who && (await ask(who, 'sitePass', {})).sitePass);
  expect([await visits(''), await visits('Wren Ito'), await visits(gwen)]).toEqual([403, 403, 200]);
});

it('does not let other members publish what a webmaster has only saved', async () => {
  const { world, post, ask } = await setUp();
  const coach = 'Oluwaseun Adébáyò-Fairweather';
  const { roles } = world.membership('saltmarsh', world.personNamed(coach).userAccountId)!;
  const orders: unknown[] = [];
  // Nothing is drawn; each order is recorded with its route and with how much of the saved changes
  // it may include. `publish` then takes the latest order from the end of the list.
  vi.spyOn(rendererOf(world), 'render').mockImplementation(async (_, route, __, { changes }) => {
    orders.push([route, changes]);
  });
  const site = sitesOf(world).get(world.clubs.get('saltmarsh')!.dravoVoucherId)!;
  const news = [...site.pages.values()].find(({ template }) => template === 'News index')!;
  // Gives the news index an address that starts like an event's page, so that the decision can't
  // rest on the address alone.
  site.pages.set(news.sitesPageId, { ...news, url: 'events/diary' });
  const match = [...eventsOf(world)('saltmarsh').values()].find(
    ({ eventType, contactLabelIds }) =>
      eventType === 'Fixture' && roles.some((one) => one.isManager && contactLabelIds.includes(one.teamId)),
  )!.eventFixtureId;
  const publish = async (who: string, page: string) => {
    const { sitePass } = await ask(who, 'sitePass', {});
    const body = JSON.stringify({ publishPost: { publishUrls: [`page=${page}`] } });
    expect(await post('/sites/saltmarsh/publish', body, sitePass)).toContain('done');
    return orders.pop();
  };
  const report = `events/reports/${match}`;
  // The same page gives 'none' for an ordinary member and 'site' for the webmaster, so a member
  // can have it drawn again without putting saved changes online. For the report on a match of the
  // coach's own team, the order includes the changes of that page only.
  expect(await publish('Wren Ito', 'events/diary')).toEqual(['page=events/diary', 'none']);
  expect(await publish(coach, report)).toEqual([`page=${report}`, 'page']);
  expect(await publish(gwen, 'events/diary')).toEqual(['page=events/diary', 'site']);
});

it('keeps all of the assistant’s answers when a question is added', async () => {
  const ask = requestSender(new World());
  const known = async () =>
    (await ask(gwen, 'listBotIntents', {})).intents.map(({ displayName }) => displayName);
  const before = await known();
  const intent = {
    displayName: 'Where do I park?',
    trainingPhrasesParts: [],
    messageTexts: ['Behind the hall'],
  };
  await ask(gwen, 'createBotIntent', completeRequest('createBotIntent', { intent }));
  // The new question must come last, and the earlier ones must keep their order. Comparing the
  // full list would also show if one of them had been replaced.
  expect(await known()).toEqual([...before, 'Where do I park?']);
});
