import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { RightsService } from '@app/session/data/rights.service';
import { fullName, hasRefusedPhotos, isDeletedMember } from '@common/members';
import { isGoal } from '@common/scores';
import { withTimeout } from '@common/wait';
import type { Contact } from '@common/wire/contacts';
import type { VimblyPost } from '@common/wire/vimbly';
import { sectionOf } from './sections';

/** How long to wait for the club's members, in milliseconds. */
const MEMBERS_TIMEOUT_MS = 10_000;

/** Whether a member doesn't want to be published. Members who haven't answered can be published. */
export const refusesPublication = (contact?: Pick<Contact, 'address'>): boolean =>
  contact?.address.publicationConsent === false;

/** The ids of all members whose names or faces are on a post. */
export function memberIdsOn(post: Pick<VimblyPost, 'sections'>): number[] {
  const goals = sectionOf(post, 'EventInfo')?.data.modifications?.statistics?.filter(isGoal) ?? [];
  const named = [...playersOnPost(post), ...goals].map(({ userAccountId }) => userAccountId);
  const profile = sectionOf(post, 'Profile')?.data.modifications;
  return distinctIds([profile?.baseUserAccountId, ...named, ...photographedMemberIds(post)]);
}

/** The ids of the members who are on the post's photos and videos. */
export function photographedMemberIds(post: Pick<VimblyPost, 'sections'>): number[] {
  const profile = sectionOf(post, 'Profile')?.data.modifications;
  const media = sectionOf(post, 'Media')?.data;
  const players = playersOnPost(post);
  const tags = [
    ...[profile, ...players, ...(media?.mediaList ?? [])].map((place) => place?.clubMedia),
    media?.mediaPlacement === 'None' ? undefined : media?.clubMedia,
  ].flatMap((item) => item?.resourceTags ?? []);
  return distinctIds([
    profile?.clubMedia && profile.baseUserAccountId,
    ...players.map(({ clubMedia, userAccountId }) => clubMedia && userAccountId),
    ...tags.map(({ targetType, targetId }) => targetType === 'USER_ACCOUNT' && Number(targetId)),
  ]);
}

function playersOnPost(post: Pick<VimblyPost, 'sections'>) {
  const players = sectionOf(post, 'Players')?.data;
  return [...(players?.teamsheet ?? []), ...(players?.subStaff ?? [])];
}

const distinctIds = (ids: readonly (number | false | undefined)[]) => [
  ...new Set(ids.flatMap((id) => id || [])),
];

/** Checks that a post doesn't show anybody who doesn't want to be published. */
@Injectable({ providedIn: 'root' })
export class PublishedPeopleService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly rights = inject(RightsService);

  /** The members whose publication was confirmed, by post, until the app is closed. */
  private readonly confirmedMemberIds = new Map<number, Set<number>>();

  /**
   * Warns if a post shows people who don't want to be published. Managers, administrators and editors of the website
   * may have asked the family, so they can confirm it once for each post. Others have to choose somebody else. People
   * who only refuse photos can still be named.
   */
  async confirmPublication(
    ids: readonly number[],
    {
      vimblyPostId = -1,
      isMade = false,
      photographed = [],
    }: { vimblyPostId?: number; isMade?: boolean; photographed?: readonly number[] } = {},
  ): Promise<boolean> {
    const agreed = this.confirmedMemberIds.get(vimblyPostId) ?? new Set<number>();
    if (ids.every((id) => agreed.has(id))) return true;

    await withTimeout(this.addressBook.waitForAllMembers(), MEMBERS_TIMEOUT_MS);
    const people = ids.flatMap((id) => (agreed.has(id) ? [] : (this.addressBook.getContactSync(id) ?? [])));
    const text = (key: string, shown: readonly Contact[] = people) => {
      const names = new Intl.ListFormat(this.language.locale(), { type: 'conjunction' });
      const told = { names: names.format(shown.map(fullName)), count: shown.length };
      return this.language.text(`Vimbly.builder.unpublished.${key}`, told);
    };
    const gone = people.filter(isDeletedMember);
    const refused = people.filter((contact) => refusesPublication(contact) && !gone.includes(contact));
    const unseen = people.filter(
      (contact) =>
        photographed.includes(contact.userAccountId) &&
        hasRefusedPhotos(contact) &&
        ![...refused, ...gone].includes(contact),
    );
    const [header, ...others] = [
      ...(refused.length ? [text('header', refused)] : []),
      ...(unseen.length ? [text('noPhotos', unseen)] : []),
      ...(gone.length ? [text('gone', gone)] : []),
    ];
    if (!header) return true;

    const { isManager, isWebmaster } = this.rights.rights();
    const words = (key: string) => [...others, text(key)].join('. ');
    if (!isManager && !isWebmaster) {
      await this.alerts.showMessage(header, words('refuse'));
      return false;
    }

    const isFine = await this.alerts.confirm(
      header,
      words(isMade ? 'askToShare' : 'ask'),
      text('goOn'),
      isMade ? 'Cancel' : text('change'),
    );
    // Remember only the people who were mentioned in the question, because others may still withdraw their consent.
    const asked = [...refused, ...unseen, ...gone].map(({ userAccountId }) => userAccountId);
    if (isFine && vimblyPostId > 0) {
      this.confirmedMemberIds.set(vimblyPostId, new Set([...agreed, ...asked]));
    }
    return isFine;
  }
}
