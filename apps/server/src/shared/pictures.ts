import { cleanFileName } from '@common/uploads';
import { randomUUID } from 'node:crypto';
import { keepLabel } from '../contacts/labels';
import { keepPerson } from '../contacts/profiles';
import { looksAfter } from '../contacts/record-access';
import { labelsOf } from '../contacts/records';
import { announce, now } from '../events/events';
import { calendarOf } from '../events/state';
import { EventView } from '../events/view';
import { allowUpload, refuseUnless, type PathRequest, type Paths } from '../handlers';
import { isMeant } from '../sign-up/accounts';
import { postsOf } from '../vimbly/posts';
import { mayBringFiles } from '../website/rights';
import { areaState, type Member, type World } from '../world';
import { canManageMediaOfClub } from './media';
import { parseCroppedPicture, storageOf } from './storage';

/** The people who have created the masks of pictures, by path. */
const maskAuthorsOf = areaState(() => new Map<string, number>());

/** The paths for cropped pictures of people, events, teams and websites. */
export const picturePaths = (world: World): Paths => {
  const keep = (path: string, text = '') => {
    const { type, content } = parseCroppedPicture(text);
    storageOf(world).save(path, type, content);
    return `/storage/${path}`;
  };
  return {
    'POST /brivel/UserProfile/S3SetProfileImage.do': allowUpload(({ fields, ...request }) => {
      const targetId = Number(fields['userAccountId']);
      const places = membershipsWithChangeablePicture(world, request, targetId);
      const isOwn = !!request.userId && request.userId === targetId;
      refuseUnless(places.length || isOwn, 'You can’t change this picture');
      const portraitSource = keep(`users/${targetId}/${randomUUID()}.png`, fields['imageDataString']);
      const picture = { portraitSource, hasProfileImage: true };
      if (isOwn && !places.length) {
        Object.assign(world.accounts.get(targetId)!, picture, { edited: Date.now() });
      }
      for (const place of places) {
        keepPerson({ world, ...request }, place, picture);
      }
      return portraitSource;
    }),

    'POST /brivel/EventFixture/UpdateImage.do': allowUpload(({ fields, userId, sessionIn }) => {
      const eventFixtureId = Number(fields['eventFixtureId']);
      const club = world
        .clubsOf(userId)
        .find((one) => calendarOf(world, one.club).events.has(eventFixtureId));
      refuseUnless(club, 'We can’t find this event');
      const asking = sessionIn(club.club);
      const view = new EventView(asking);
      const event = view.managed(eventFixtureId);
      const imageUrl = keep(`events/${eventFixtureId}/${randomUUID()}.png`, fields['imageData']);
      const pictured = { ...event, imageUrl, editedDate: now(view) };
      view.calendar.events.set(eventFixtureId, pictured);
      announce(view, asking, pictured, event);
      return { eventFixtureImageUrl: imageUrl };
    }),

    'POST /brivel/ContactLabel/UpdateImage.do': allowUpload(({ fields, userId, ...request }) => {
      const contactLabelId = Number(fields['contactLabelId']);
      const club = world
        .clubsOf(userId)
        .find((one) => labelsOf(world, one.club).some((label) => label.contactLabelId === contactLabelId));
      refuseUnless(club, 'We can’t find this team or group');
      const session = request.sessionIn(club.club);
      const label = labelsOf(world, club.club).find((one) => one.contactLabelId === contactLabelId);
      const mayChange = session.canManageTeam(contactLabelId) || session.rights.canEditWebsite;
      refuseUnless(label && mayChange, 'Only managers of this group can do this');
      const imageUrl = keep(`teams/${contactLabelId}/${randomUUID()}.png`, fields['imageData']);
      keepLabel(session, { ...label, imageUrl });
      return { contactLabelImageUrl: imageUrl };
    }),

    /** Stores a mask, which says which parts of a picture are visible in a post for social media. */
    'POST /brivel/Vimbly/UploadMask.do': allowUpload(({ fields, userId, ...request }) => {
      const { addressBookId, fileName = '', replaces = '', imageData } = fields;
      const club = world.clubsOf(userId).find((one) => one.addressBookId === Number(addressBookId));
      const session = club && request.sessionIn(club.club);
      refuseUnless(session && !session.member.waiting, 'You aren’t in this club');
      const makers = maskAuthorsOf(world);
      const theirs = (name: string) => {
        const at = `masks/${addressBookId}/${cleanFileName(name)}`;
        const isTheirs = [undefined, userId].includes(makers.get(at)) || canManageMediaOfClub(session);
        refuseUnless(isTheirs, 'This belongs to another member');
        return at;
      };
      const path = theirs(fileName);
      const before = replaces ? theirs(replaces) : path;
      const fullUrl = keep(path, imageData);
      // A copy of the post may use the old mask, and so does the post itself until it is saved.
      const isShown = [...postsOf(world).values()].some((post) => JSON.stringify(post).includes(before));
      if (before !== path && !isShown) {
        storageOf(world).remove(before);
      }
      makers.set(path, userId);
      return { fullUrl };
    }),

    /** Stores pictures for a website. Returns the address of each by its name. */
    'POST /brivel/Websites/Upload.do': allowUpload(({ fields, userId, sessionIn }) => {
      const club = world
        .clubsOf(userId)
        .find((one) => one.dravoVoucherId === Number(fields['directoryFromId']));
      refuseUnless(
        club && mayBringFiles(sessionIn(club.club)),
        'Only administrators and webmasters can do this',
      );
      const stored: Record<string, string> = {};
      for (const [named, picture] of [
        ['mainName', 'imageDataString'],
        ['thumbName', 'thumbImageDataString'],
      ] as const) {
        const name = fields[named];
        if (!name || !fields[picture]) continue;
        const extension = fields['fileExtension'] === '.png' ? '.png' : '.jpeg';
        const file = `${cleanFileName(name)}-${Date.now()}${extension}`;
        stored[name] = keep(`websites/${club.dravoVoucherId}/${file}`, fields[picture]);
      }
      return stored;
    }),
  };
};

/**
 * The memberships in which somebody may change a person’s picture: for themselves, their dependants, and members whom
 * they manage.
 */
function membershipsWithChangeablePicture(
  world: World,
  { userId, sessionIn }: Pick<PathRequest, 'userId' | 'sessionIn'>,
  targetId: number,
): Member[] {
  return world.clubsOf(userId).flatMap(({ club }) => {
    const [own, target] = [world.membership(club, userId), world.membership(club, targetId)];
    const session = sessionIn(club);
    if (!own || !isMeant(world, own) || !target || target.detailsTypedByClub) return [];
    // Families that are waiting to be accepted may already add pictures.
    if (session.canActFor(targetId)) return target;

    const isTheirs =
      session.rights.canSeeAllDetails || target.roles.some(({ teamId }) => looksAfter(session, teamId));
    return isTheirs && !own.waiting ? target : [];
  });
}
