import { localCaptchaToken } from '@common/captcha-token';
import type { Method } from '@common/wire/wire';
import { expect, it, vi } from 'vitest';
import { areas } from './areas';
import { chatsOf } from './chats/state';
import { directoryOf } from './contacts/state';
import { type Paths, Refusal, Session } from './handlers';
import { createPass } from './passes';
import { RequestDispatcher } from './request-dispatcher';
import { isInvitedPerson } from './sign-up/accounts';
import { club, createFamily } from './testing/family';
import { completeRequest } from './testing/whole';
import { type Member, World } from './world';

// These tests call every method of the server as people who have no connection to a family, and ask for the family’s
// data. The family’s records contain words that begin with “secret-”. No answer and no update may contain such a word,
// and the records must not change.

/** None of these people has a connection to the family. Each function returns a credential. */
const strangers: Record<string, (world: World) => string> = {
  nobody: () => '',
  'who waits': (world) => newcomer(world, club, { waiting: { since: 1, teamId: 0, message: '' } }),
  'a guardian whom the club has yet to accept': (world) => {
    const credential = newcomer(world, club, { waiting: { since: 1, teamId: 0, message: '' } });
    const child = world.membership(club, world.personNamed('Sami Haddad').userAccountId)!;
    child.namedGuardianIds.push(world.ownerOf(credential));
    return credential;
  },
  'who was thrown out': (world) => {
    const { userAccountId } = world.personNamed('Bo Li');
    world.leaveClub(club, userAccountId);
    return world.createCredential(userAccountId);
  },
  'a plain member': (world) => newcomer(world, club),
  'a coach of others': (world) => world.createCredential(world.personNamed('Mateusz Łuczak').userAccountId),
  'an officer without rights': (world) => {
    const credential = newcomer(world, club, { isAdministrator: true, noPayments: true });
    const { addressId } = world.membership(club, world.ownerOf(credential))!;
    const access = { noPayments: true, noClubAdmin: true, noTeamAdmin: true, noUserDetails: true };
    const clubAccesses = { title: 'Communications', roleRef: 'commsOfficer', access };
    directoryOf(world).addresses.set(addressId, { clubAccesses } as never);
    return credential;
  },
  'another club’s administrator': (world) =>
    newcomer(world, 'tern', { isAdministrator: true, isTreasurer: true }),
  'who only says that the club invited them': (world) => {
    const credential = newcomer(world, club, { isAdministrator: true, isTreasurer: true });
    const userId = world.ownerOf(credential);
    world.unverifiedAccountIds.add(userId);
    world.membership(club, userId)!.detailsTypedByClub = { ...world.accounts.get(userId)!, registered: -1 };
    const child = world.membership(club, world.personNamed('Sami Haddad').userAccountId)!;
    child.namedGuardianIds.push(userId);
    const chats = chatsOf(world);
    for (const chat of chats.all.values()) {
      if (chat.record.title === 'secret-title') {
        chats.addMember(chat, userId);
      }
    }
    return credential;
  },
  'who found an administrator’s link': (world) => {
    const { userAccountId } = world.personNamed('Gwenllian Prys-Abercrombie');
    return world.issuePass(createPass('registration', userAccountId, club));
  },
};

function newcomer(world: World, to: string, fields: Partial<Member> = {}): string {
  const { userAccountId } = world.addAccount({
    firstName: 'Max',
    lastName: 'Stranger',
    email: 'max@people.example',
  });
  world.joinClub(to, userAccountId, fields);
  return world.createCredential(userAccountId);
}

/**
 * These methods are allowed: administrators with limited access still manage events, documents and media for everyone.
 */
const events: Method[] = [
  ...([
    'syncEvents',
    'getEventFixture',
    'clubEvents',
    'batchEvents',
    'saveEvent',
    'pushEventUpdate',
  ] as const),
  ...(['cancelEventFixture', 'reinstateEventFixture', 'deleteEvent', 'teamConfirmed'] as const),
  ...(['eventFixtureUsers', 'eventFixturesUsers', 'addEventFixtureUser', 'resetEventUsers'] as const),
  ...(['respondToEvent', 'acknowledgeSelection', 'selectForEvent', 'draftForEvent'] as const),
  ...(['dropFromEvent', 'setEventUserType', 'userPosition', 'removeEventFixtureUser'] as const),
  // This creates the chat of a match.
  'createConversation',
];
const documents: Method[] = ['getFolder', 'deleteFolderFile'];
const media: Method[] = [
  ...(['getClubMedia', 'getUserClubMedia', 'editClubMedia', 'createNewsfeedPost'] as const),
  ...(['deleteClubMedia', 'removeMediaBackground', 'stabilizeClubMedia', 'transcodeClubMedia'] as const),
  ...(['uploadSuccess', 'deleteNewsfeedPost'] as const),
  ...(['findVimblyPosts', 'saveVimblyPost', 'deleteVimblyPost', 'vimblyGenerate'] as const),
];
const pictures = ['POST /brivel/EventFixture/UpdateImage.do', 'POST /brivel/ContactLabel/UpdateImage.do'];
const website: string[] = [
  'POST /brivel/WriteWebsiteJSON.do',
  'findSitesPages',
  'setPagesPublished',
  'saveSitesPage',
];
const may: Record<string, string[]> = {
  'an officer without rights': [...events, ...documents, ...media, ...website, ...pictures, 'inviteEmails'],
};

const methods = areas.flatMap((area) => Object.keys(area.default(new World())) as Method[]);
/** The forms that the app sends, without the pages that stand in for outside services. */
const forms = areas
  .flatMap((area) => Object.keys(area.paths?.(new World()) ?? {}))
  .filter((path) => /^POST \/brivel\/.*\.do$/.test(path));

/** The action in a form’s captcha, where it differs from the form’s path. */
const proofs: Record<string, string> = { 'POST /brivel/Club/Create.do': 'PushCreateClub' };

/** Sets up the data and a person who asks for the family’s records. */
function begin(credentialOf: (world: World) => string, errors: unknown[]) {
  const world = new World();
  const family = createFamily(world);
  const credential = credentialOf(world);
  const pass = world.passFor(credential);
  const userId = pass?.userAccountId ?? world.ownerOf(credential);
  const pushed: unknown[] = [];
  world.sendPush = ({ userIds, data, club: from }) => {
    const member = world.membership(from, userId);
    if (member && !pass && !isInvitedPerson(world, member)) return;
    if (userIds ? userIds.includes(userId) : member && !member.waiting) {
      pushed.push(data);
    }
  };
  const dispatcher = new RequestDispatcher(world);
  const ask = async (method: Method) => {
    const fields = completeRequest(method, { ...family.fields, ...family.examples[method] });
    const asked = { ...fields, method, club, userHash: credential };
    const text = await dispatcher.answer({ ...asked, metadata: { uuid: crypto.randomUUID() } });
    const { responseType, responseMessage } = JSON.parse(text ?? '{}');
    return responseType === 'success' ? { text } : { refusal: responseMessage };
  };
  const send = async (path: string) => {
    const paths = Object.assign({}, ...areas.map((area) => area.paths?.(world))) as Paths;
    const texts = Object.entries(family.fields).map(([name, value]) => [name, String(value)]);
    const fields = {
      ...Object.fromEntries(texts),
      ...family.form,
      club,
      userHash: credential,
      recaptchaToken: localCaptchaToken(proofs[path] ?? /(\w+)\.do/.exec(path)![1]!),
    };
    const sessionIn = (of: string) => new Session(world, userId, of, undefined, credential, pass);
    const person = {
      userId: world.ownerOf(credential),
      ipAddress: '',
      pass,
      sessionIn,
      language: 'en' as const,
    };
    const request = { ...person, fields, query: new URLSearchParams(fields), body: Buffer.of(), subpath: '' };
    try {
      return { text: JSON.stringify(await paths[path as keyof Paths]?.(request)) };
    } catch (error) {
      if (!(error instanceof Refusal)) {
        errors.push(error);
      }
      return { refusal: String(error) };
    }
  };
  const get = (name: string) => (name.startsWith('POST') ? send(name) : ask(name as Method));
  return { state: family.state, get, pushed };
}

it.each(Object.keys(strangers))(
  'refuses to show or change a family’s records (%s)',
  async (who) => {
    const errors: unknown[] = [];
    vi.spyOn(console, 'error').mockImplementation((error) => errors.push(error));
    // Hides the warnings about pages that can’t be drawn in these tests.
    vi.spyOn(console, 'warn').mockReturnValue();
    const found: Record<string, string> = {};
    let now = begin(strangers[who]!, errors);
    for (const name of [...methods, ...forms].filter((one) => !may[who]?.includes(one))) {
      const before = now.state();
      const { text } = await now.get(name);
      const told = new Set(JSON.stringify([text, now.pushed]).match(/secret-\w+/g));
      if (now.state() !== before) {
        told.add('changed');
      }
      if (told.size) {
        found[name] = [...told].join(', ');
      }
      now.pushed.length = 0;
      if (told.has('changed') || name === 'signOut') {
        now = begin(strangers[who]!, errors);
      }
    }
    // A method that stops with an error needs an example in this test, because its answer is unknown.
    expect(errors).toEqual([]);
    expect(found).toEqual({});
  },
  120_000,
);

/** People with different rights. For each request, at least one of them must be allowed to make it. */
const entitled = [
  'Noor Haddad',
  'Oluwaseun Adébáyò-Fairweather',
  'Gwenllian Prys-Abercrombie',
  'Bo Li',
  'Brivel Support',
];

/**
 * The next test skips these requests. They need an outside service or a code from an email, or belong to the questions
 * that the product suggests to clubs.
 */
const elsewhere = [
  ...['Apple', 'Google', 'Facebook'].flatMap((provider) =>
    ['Login', 'Register'].map((way) => `POST /brivel/${provider}${way}.do`),
  ),
  'POST /brivel/Voucher/SitePalette.do',
  'scrapeUrl',
  'matchScrape',
  'simulateStripePayment',
  'addCardMkII',
  'confirmPaidViaClient',
  'getPaymentIntent',
  'userCardRegisters',
  'registerCustomerDetails',
  'registerCustomerDetailsMkII',
  'confirmSignIn',
  'qrLogin',
  'deleteRegistrationOption',
  'registrationOptionLive',
  'linkRegistrationOption',
  // These need a drawn picture or a page with people on it.
  'makeVimblyPostThumbnail',
  'publishEvent',
  'POST /brivel/Websites/ContactUser.do',
  // This works for any club, because new people use it before they join.
  'POST /brivel/Club/RegistrationOptions.do',
];

it('answers the same requests from people who are allowed to make them', async () => {
  const errors: unknown[] = [];
  vi.spyOn(console, 'error').mockImplementation((error) => errors.push(error));
  vi.spyOn(console, 'warn').mockReturnValue();
  const start = (name: string) =>
    begin((world) => world.createCredential(world.personNamed(name).userAccountId), errors);
  const refused = new Map([...methods, ...forms].map((name) => [name, [] as unknown[]]));
  for (const name of elsewhere) {
    refused.delete(name);
  }
  for (const who of entitled) {
    const now = start(who);
    for (const name of refused.keys()) {
      if ((await now.get(name)).text) {
        refused.delete(name);
      }
    }
  }
  // Some requests were refused only because of an earlier request, so try each of them again with new data.
  for (const [name, refusals] of refused) {
    for (const who of entitled) {
      const { text, refusal } = await start(who).get(name);
      refusals.push(`${who}: ${refusal}`);
      if (text && refused.delete(name)) break;
    }
  }
  expect(errors).toEqual([]);
  expect(Object.fromEntries(refused)).toEqual({});
}, 120_000);
