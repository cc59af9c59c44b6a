import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { RightsService } from '@app/session/data/rights.service';
import { fullName } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { VimblyPost } from '@common/wire/vimbly';
import { isGoal } from './render-modifications.service';
import { sectionOf } from './sections';

/** Milliseconds that somebody waits for the club's members. */
const PATIENCE = 10_000;

/** Who doesn't want to be shown in public. Who said nothing may be. */
export const refuses = (contact?: Pick<Contact, 'address'>): boolean =>
  contact?.address?.publicationConsent === false;

/** The members whose names or faces a post shows. */
export function peopleOn(post: Pick<VimblyPost, 'sections'>): number[] {
  const players = sectionOf(post, 'Players')?.data;
  const profile = sectionOf(post, 'Profile')?.data.modifications;
  const goals = sectionOf(post, 'EventInfo')?.data.modifications?.statistics?.filter(isGoal) ?? [];
  const media = sectionOf(post, 'Media')?.data;
  const named = [players?.teamsheet ?? [], players?.subStaff ?? []].flat();
  const shown = [
    ...[profile, ...named, ...(media?.mediaList ?? [])].map((place) => place?.clubMedia),
    media?.mediaPlacement === 'None' ? undefined : media?.clubMedia,
  ].flatMap((item) => item?.resourceTags ?? []);
  const ids = [
    profile?.baseUserAccountId,
    ...[...named, ...goals].map(({ userAccountId }) => userAccountId),
    ...shown.map(({ targetType, targetId }) => targetType === 'USER_ACCOUNT' && Number(targetId)),
  ];
  return [...new Set(ids.flatMap((id) => id || []))];
}

/** Sees to it that nobody gets onto a picture or film who doesn't want to be published. */
@Injectable({ providedIn: 'root' })
export class PublishedPeopleService {
  private readonly alerts = inject(AlertsService);
  private readonly book = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly rights = inject(RightsService);

  /** Who runs a team, the club or its website may have asked the family: they decide. Others choose somebody else. Who `agreed` is asked about once. */
  async mayShow(ids: readonly number[], agreed = new Set<number>()): Promise<boolean> {
    if (ids.every((id) => agreed.has(id))) return true;
    await Promise.race([this.book.whole(), new Promise((resolve) => setTimeout(resolve, PATIENCE))]);
    const refused = ids
      .filter((id) => !agreed.has(id))
      .map((id) => this.book.getContactSync(id))
      .filter(refuses)
      .map((contact) => (contact ? fullName(contact) : ''));
    if (!refused.length) return true;
    const names = new Intl.ListFormat(this.language.locale(), { type: 'conjunction' }).format(refused);
    const text = (key: string) =>
      this.language.text(`Vimbly.builder.unpublished.${key}`, { names, count: refused.length });
    const { isManager, isWebmaster } = this.rights.rights();
    if (isManager || isWebmaster) {
      const isFine = await this.alerts.confirm(text('header'), text('ask'), text('goOn'), text('change'));
      if (isFine) for (const id of ids) agreed.add(id);
      return isFine;
    }
    await this.alerts.tell(text('header'), text('refuse'));
    return false;
  }
}
