import { cleanFileName } from '@common/uploads';
import { randomUUID } from 'node:crypto';
import { areaState } from '../area-state';
import { storeLabel } from '../contacts/labels';
import { storePersonalDetails } from '../contacts/profiles';
import { canManageTeamMembers } from '../contacts/record-access';
import { labelsOf } from '../contacts/records';
import { nextEditedDate, pushChangedEvent } from '../events/events';
import { calendarOf } from '../events/state';
import { EventView } from '../events/view';
import { allowUpload, refuseUnless, type PathRequest, type Paths } from '../handlers';
import { isInvitedPerson } from '../sign-up/accounts';
import { postsOf } from '../vimbly/posts';
import { canUploadFiles } from '../website/rights';
import type { Member, World } from '../world';
import { canManageMediaOfClub } from './media';
import { parseCroppedPicture, storageOf } from './storage';

/**
 * The id of the member who has created each mask, by the path of the mask. A mask says which parts of a picture are
 * visible in a post.
 */
const maskAuthorsOf = areaState(() => new Map<string, number>());

/** Stores a cropped picture, and returns its address. */
function savePicture(world: World, path: string, encodedPicture = ''): string {
  const { type, content } = parseCroppedPicture(encodedPicture);
  storageOf(world).save(path, type, content);
  return `/storage/${path}`;
}

/** The paths for cropped pictures of people, events, teams and websites. */
export const picturePaths = (world: World): Paths => ({
  'POST /brivel/UserProfile/S3SetProfileImage.do': allowUpload((request) => setPortrait(world, request)),
  'POST /brivel/EventFixture/UpdateImage.do': allowUpload((request) => setEventPicture(world, request)),
  'POST /brivel/ContactLabel/UpdateImage.do': allowUpload((request) => setTeamPicture(world, request)),
  'POST /brivel/Vimbly/UploadMask.do': allowUpload((request) => saveMask(world, request)),
  'POST /brivel/Websites/Upload.do': allowUpload((request) => saveWebsitePictures(world, request)),
});

function setPortrait(world: World, { fields, ...request }: PathRequest): string {
  const targetId = Number(fields['userAccountId']);
  const memberships = membershipsWithChangeablePicture(world, request, targetId);
  const canChangeInClubs = memberships.length > 0;
  const isOwn = !!request.userId && request.userId === targetId;
  refuseUnless(canChangeInClubs || isOwn, 'You can’t change this picture');

  const path = `users/${targetId}/${randomUUID()}.png`;
  const portraitSource = savePicture(world, path, fields['imageDataString']);
  const picture = { portraitSource, hasProfileImage: true };
  if (!canChangeInClubs) {
    Object.assign(world.accounts.get(targetId)!, picture, { edited: Date.now() });
  }
  for (const membership of memberships) {
    storePersonalDetails({ world, ...request }, membership, picture);
  }
  return portraitSource;
}

function setEventPicture(world: World, { fields, userId, sessionIn }: PathRequest) {
  const eventFixtureId = Number(fields['eventFixtureId']);
  const clubOfEvent = world
    .clubsOf(userId)
    .find(({ club }) => calendarOf(world, club).events.has(eventFixtureId));
  refuseUnless(clubOfEvent, 'We can’t find this event');

  const session = sessionIn(clubOfEvent.club);
  const view = new EventView(session);
  const event = view.findManaged(eventFixtureId);
  const path = `events/${eventFixtureId}/${randomUUID()}.png`;
  const imageUrl = savePicture(world, path, fields['imageData']);
  const changedEvent = { ...event, imageUrl, editedDate: nextEditedDate(view) };
  view.calendar.events.set(eventFixtureId, changedEvent);
  pushChangedEvent(view, session, changedEvent, event);
  return { eventFixtureImageUrl: imageUrl };
}

function setTeamPicture(world: World, { fields, userId, sessionIn }: PathRequest) {
  const contactLabelId = Number(fields['contactLabelId']);
  const findLabel = (club: string) =>
    labelsOf(world, club).find((label) => label.contactLabelId === contactLabelId);
  const clubOfTeam = world.clubsOf(userId).find(({ club }) => findLabel(club));
  refuseUnless(clubOfTeam, 'We can’t find this team or group');

  const session = sessionIn(clubOfTeam.club);
  const label = findLabel(clubOfTeam.club);
  const canChange = session.canManageTeam(contactLabelId) || session.rights.canEditWebsite;
  refuseUnless(label && canChange, 'Only managers of this group can do this');

  const path = `teams/${contactLabelId}/${randomUUID()}.png`;
  const imageUrl = savePicture(world, path, fields['imageData']);
  storeLabel(session, { ...label, imageUrl });
  return { contactLabelImageUrl: imageUrl };
}

/** Stores a mask. It says which parts of a picture are visible in a post for social media. */
function saveMask(world: World, { fields, userId, sessionIn }: PathRequest) {
  const { addressBookId, fileName = '', replaces = '', imageData } = fields;
  const clubOfMask = world.clubsOf(userId).find((club) => club.addressBookId === Number(addressBookId));
  const session = clubOfMask && sessionIn(clubOfMask.club);
  refuseUnless(session && !session.member.waiting, 'You aren’t in this club');

  const authors = maskAuthorsOf(world);
  const changeablePath = (name: string) => {
    const path = `masks/${addressBookId}/${cleanFileName(name)}`;
    const authorId = authors.get(path);
    const isNewOrOwn = authorId === undefined || authorId === userId;
    refuseUnless(isNewOrOwn || canManageMediaOfClub(session), 'This belongs to another member');
    return path;
  };
  const newPath = changeablePath(fileName);
  const previousPath = replaces ? changeablePath(replaces) : newPath;
  const fullUrl = savePicture(world, newPath, imageData);
  // Other posts may be copies of this one, and use the same mask. The stored version of this post also uses it until
  // the new version is saved. So only delete a mask that no post uses.
  const posts = [...postsOf(world).values()];
  const isStillUsed = posts.some((post) => JSON.stringify(post).includes(previousPath));
  if (previousPath !== newPath && !isStillUsed) {
    storageOf(world).remove(previousPath);
  }
  authors.set(newPath, userId);
  return { fullUrl };
}

/** A form can contain a picture for a website and its thumbnail. Each has a field for its name and one for its content. */
const websitePictureFields = [
  { nameField: 'mainName', contentField: 'imageDataString' },
  { nameField: 'thumbName', contentField: 'thumbImageDataString' },
];

/** Stores pictures for a club’s website. Returns the address of each picture by its name. */
function saveWebsitePictures(world: World, { fields, userId, sessionIn }: PathRequest) {
  const dravoVoucherId = Number(fields['directoryFromId']);
  const club = world.clubsOf(userId).find((record) => record.dravoVoucherId === dravoVoucherId);
  const canUpload = club && canUploadFiles(sessionIn(club.club));
  refuseUnless(canUpload, 'Only administrators and webmasters can do this');

  const addresses: Record<string, string> = {};
  for (const { nameField, contentField } of websitePictureFields) {
    const name = fields[nameField];
    const content = fields[contentField];
    if (!name || !content) continue;

    const extension = fields['fileExtension'] === '.png' ? '.png' : '.jpeg';
    const fileName = `${cleanFileName(name)}-${Date.now()}${extension}`;
    addresses[name] = savePicture(world, `websites/${dravoVoucherId}/${fileName}`, content);
  }
  return addresses;
}

/**
 * Finds the memberships in which somebody may change a person’s picture. People may change their own picture, and those
 * of their dependants and of members whom they manage.
 */
function membershipsWithChangeablePicture(
  world: World,
  { userId, sessionIn }: Pick<PathRequest, 'userId' | 'sessionIn'>,
  targetId: number,
): Member[] {
  return world.clubsOf(userId).flatMap(({ club }) => {
    const ownMembership = world.membership(club, userId);
    const targetMembership = world.membership(club, targetId);
    const session = sessionIn(club);
    if (!ownMembership || !isInvitedPerson(world, ownMembership)) return [];

    const hasTargetOpenedClub = !!targetMembership && !targetMembership.detailsTypedByClub;
    if (!hasTargetOpenedClub) return [];

    // Families may add pictures while they are still waiting to be accepted.
    if (session.canActFor(targetId)) return targetMembership;
    if (ownMembership.waiting) return [];

    const isManagerOfTarget = targetMembership.roles.some(({ teamId }) =>
      canManageTeamMembers(session, teamId),
    );
    return session.rights.canEditAllDetails || isManagerOfTarget ? targetMembership : [];
  });
}
