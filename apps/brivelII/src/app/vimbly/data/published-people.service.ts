import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { RightsService } from '@app/session/data/rights.service';
import { ageGroupOf, fullName, hasRefusedPhotos, isDeletedMember, isLive } from '@common/members';
import { isGoal } from '@common/scores';
import { withTimeout } from '@common/wait';
import type { Contact } from '@common/wire/contacts';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyPost } from '@common/wire/vimbly';
import { sectionOf } from './sections';

/** How long to wait for the club's members. */
const MEMBERS_TIMEOUT_MS = 10_000;
/** How long to wait for what has changed since they were loaded. */
const CHANGES_TIMEOUT_MS = 4000;

/** Whether a member doesn't want to be published. If they haven't answered the question, they can be published. */
export const refusesPublication = (contact?: Pick<Contact, 'address'>): boolean =>
  contact?.address.publicationConsent === false;

/** The ids of all members whose names or faces are on a post. */
export function memberIdsOn(post: Pick<VimblyPost, 'sections'>): number[] {
  const goals = sectionOf(post, 'EventInfo')?.data.modifications?.statistics?.filter(isGoal) ?? [];
  const namedIds = [...playersOnPost(post), ...goals].map(({ userAccountId }) => userAccountId);
  const profile = sectionOf(post, 'Profile')?.data.modifications;
  return distinctIds([profile?.baseUserAccountId, ...namedIds, ...photographedMemberIds(post)]);
}

/** The ids of the members who are on the post's photos and videos. */
export function photographedMemberIds(post: Pick<VimblyPost, 'sections'>): number[] {
  const profile = sectionOf(post, 'Profile')?.data.modifications;
  const playersWithMedia = playersOnPost(post).filter(({ clubMedia }) => clubMedia);
  const playerIds = playersWithMedia.map(({ userAccountId }) => userAccountId);
  const tags = mediaOnPost(post).flatMap(({ resourceTags }) => resourceTags ?? []);
  const memberTags = tags.filter(({ targetType }) => targetType === 'USER_ACCOUNT');
  const taggedIds = memberTags.map(({ targetId }) => Number(targetId));
  const profileId = profile?.clubMedia ? profile.baseUserAccountId : undefined;
  return distinctIds([profileId, ...playerIds, ...taggedIds]);
}

/** The ids of the teams that are tagged on the post's photos and videos. */
export function photographedTeamIds(post: Pick<VimblyPost, 'sections'>): number[] {
  const tags = mediaOnPost(post).flatMap(({ resourceTags }) => resourceTags ?? []);
  const teamTags = tags.filter(({ targetType }) => targetType === 'CONTACT_LABEL');
  return distinctIds(teamTags.map(({ targetId }) => Number(targetId)));
}

function mediaOnPost(post: Pick<VimblyPost, 'sections'>): ClubMedia[] {
  const profile = sectionOf(post, 'Profile')?.data.modifications;
  const media = sectionOf(post, 'Media')?.data;
  const singleItem = media?.mediaPlacement === 'None' ? undefined : media?.clubMedia;
  const partsWithMedia = [profile, ...playersOnPost(post), ...(media?.mediaList ?? [])];
  const items = [...partsWithMedia.map((part) => part?.clubMedia), singleItem];
  return items.filter((item) => !!item);
}

function playersOnPost(post: Pick<VimblyPost, 'sections'>) {
  const players = sectionOf(post, 'Players')?.data;
  return [...(players?.teamsheet ?? []), ...(players?.subStaff ?? [])];
}

/** Leaves out missing ids and duplicates. */
const distinctIds = (ids: readonly (number | undefined)[]) => [...new Set(ids.flatMap((id) => id || []))];

/** What is published, and how the user can change it. */
interface Publication {
  vimblyPostId?: number;
  isSharing?: boolean;
  /** If this is false, the user can only ask a manager to share the post. */
  canChangePeople?: boolean;
  /** The members and teams who are tagged on its photos. */
  photographedIds?: readonly number[];
  photographedTeamIds?: readonly number[];
}

/** Checks that a post doesn't show anybody who doesn't want to be published. */
@Service()
export class PublishedPeopleService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly rights = inject(RightsService);

  /** For each post, the members whose publication was confirmed since the app was opened. */
  private readonly confirmedMemberIds = new Map<number, Set<number>>();

  /**
   * Returns true if a post may be published. If it shows people who don't want this, managers, administrators and
   * editors of the website are asked whether to publish it anyway, because they may have the family's permission. Other
   * users have to choose other people for the post.
   */
  async confirmPublication(ids: readonly number[], publication: Publication = {}): Promise<boolean> {
    const { vimblyPostId = -1, photographedTeamIds = [] } = publication;
    const confirmedIds = this.confirmedMemberIds.get(vimblyPostId);
    const idsToCheck = ids.filter((id) => !confirmedIds?.has(id));
    if (!idsToCheck.length && !photographedTeamIds.length) return true;

    await this.loadLatestMembers();
    const people = idsToCheck.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
    return (
      (await this.confirmPeople(people, publication)) &&
      (await this.confirmPhotosOfTeams(photographedTeamIds))
    );
  }

  /**
   * Returns true if photos may be shown in the newsfeed. This only checks the permission for photos. Members who don't
   * want their name to be published can be in the newsfeed, because only the club can read it.
   */
  async confirmPhotos(memberIds: readonly number[], teamIds: readonly number[]): Promise<boolean> {
    if (!memberIds.length && !teamIds.length) return true;

    await this.loadLatestMembers();
    const people = memberIds
      .flatMap((id) => this.addressBook.getContactSync(id) ?? [])
      .filter(hasRefusedPhotos);
    const photographedIds = people.map(({ userAccountId }) => userAccountId);
    return (
      (await this.confirmPeople(people, { photographedIds, isSharing: true })) &&
      (await this.confirmPhotosOfTeams(teamIds))
    );
  }

  /** Asks the user about the people who don't want to be published. */
  private async confirmPeople(
    people: readonly Contact[],
    { vimblyPostId = -1, isSharing = false, canChangePeople = true, photographedIds = [] }: Publication,
  ): Promise<boolean> {
    const { warnings, concernedPeople } = this.findConcerns(people, photographedIds);
    const [header, ...otherWarnings] = warnings;
    if (!header) return true;

    const text = (key: string) => this.getText(key, people);
    const { isManager, isWebmaster } = this.rights.rights();
    if (!isManager && !isWebmaster) {
      const nextStep = text(canChangePeople ? 'refuse' : 'refuseToShare');
      await this.alerts.showMessage(header, [...otherWarnings, nextStep].join('. '));
      return false;
    }

    const isConfirmed = await this.alerts.confirm(
      header,
      [...otherWarnings, text(isSharing ? 'askToShare' : 'ask')].join('. '),
      text('goOn'),
      isSharing ? 'Cancel' : text('change'),
    );
    if (isConfirmed && vimblyPostId > 0) {
      // Remember only the people whom the question has named. Other people on the post may still withdraw their
      // consent.
      const newIds = concernedPeople.map(({ userAccountId }) => userAccountId);
      const confirmedIds = this.confirmedMemberIds.get(vimblyPostId) ?? [];
      this.confirmedMemberIds.set(vimblyPostId, new Set([...confirmedIds, ...newIds]));
    }
    return isConfirmed;
  }

  /**
   * If a team is tagged, its players are probably in the photos, although nobody has tagged them. If the family of a child
   * in the team doesn't want photos, this asks the user to check them. It doesn't name the child, because everybody can
   * tag a team.
   */
  private async confirmPhotosOfTeams(teamIds: readonly number[]): Promise<boolean> {
    const isInTeam = ({ addressLabels }: Contact) =>
      addressLabels.some((place) => isLive(place) && teamIds.includes(place.contactLabelId));
    const hasChildWithoutPhotos = this.addressBook
      .getViewAddressBook()
      .some((member) => ageGroupOf(member) === 'under18' && hasRefusedPhotos(member) && isInTeam(member));
    if (!hasChildWithoutPhotos) return true;

    const text = (key: string) => this.language.text(`Vimbly.builder.unpublished.${key}`);
    return this.alerts.confirm(text('teamPhotos'), text('teamPhotosText'), text('teamPhotosChecked'));
  }

  /** A family may have withdrawn its consent since the app has loaded the members. */
  private async loadLatestMembers(): Promise<void> {
    await withTimeout(this.addressBook.waitForAllMembers(), MEMBERS_TIMEOUT_MS);
    await withTimeout(this.addressBook.wsSyncAddressBook(true), CHANGES_TIMEOUT_MS);
  }

  /** Finds people who don't want to be shown, or who have left the club, and describes the problem. */
  private findConcerns(
    people: readonly Contact[],
    photographedIds: readonly number[],
  ): { warnings: string[]; concernedPeople: Contact[] } {
    const formerMembers = people.filter(isDeletedMember);
    const members = people.filter((person) => !isDeletedMember(person));
    const refusing = members.filter(refusesPublication);
    const refusingPhotos = members.filter(
      (member) =>
        !refusesPublication(member) &&
        hasRefusedPhotos(member) &&
        photographedIds.includes(member.userAccountId),
    );
    const warnings: string[] = [];
    if (refusing.length) {
      warnings.push(this.getText('header', refusing));
    }
    if (refusingPhotos.length) {
      warnings.push(this.getText('noPhotos', refusingPhotos));
    }
    if (formerMembers.length) {
      warnings.push(this.getText('gone', formerMembers));
    }
    return { warnings, concernedPeople: [...refusing, ...refusingPhotos, ...formerMembers] };
  }

  /** A translated text with the names of these people. */
  private getText(key: string, people: readonly Contact[]): string {
    const nameList = new Intl.ListFormat(this.language.locale(), { type: 'conjunction' });
    const names = nameList.format(people.map(fullName));
    return this.language.text(`Vimbly.builder.unpublished.${key}`, { names, count: people.length });
  }
}
