import { inject, Service } from '@angular/core';
import { markup, type Markup } from '@app/platform/data/markup';
import { toResizedImageUrl } from '@app/platform/data/urls';
import { EmailService } from '@app/shared/data/email.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { fullName, hasRefusedPhotos, hasRefusedToBeNamed } from '@common/members';
import type { Contact, SquadEntry } from '@common/wire/contacts';
import { SiteLanguageService } from './site-language.service';

/** An entry of a squad: a member with their record, or a heading. */
export type SquadRow = SquadEntry & { contact?: Contact };

export const emptyMarkup = markup``;
const joinMarkup = (parts: Markup[]): Markup =>
  parts.reduce((joined, part) => markup`${joined}${part}`, emptyMarkup);

/**
 * Creates the HTML for members on the website. If visitors can write to a member, a click on the member's card opens
 * the message form.
 */
@Service()
export class SquadHtmlService {
  private readonly emails = inject(EmailService);
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly generalUtils = inject(GeneralUtilsService);

  /** Returns the members of a team below their headings, as HTML. Display the result with the pipe `safe: 'own'`. */
  async buildTeamDataHtml(entries: readonly SquadRow[] = []): Promise<Markup> {
    if (!entries.length) return emptyMarkup;

    const startRow = markup`<div class="row">`;
    const parts: Markup[] = [markup`<div class="content-block">`];
    const beginsWithHeading = !!entries[0]?.subtitle;
    if (!beginsWithHeading) {
      parts.push(startRow);
    }
    for (const [index, entry] of entries.entries()) {
      if (entry.subtitle) {
        parts.push(markup`<h4>${entry.subtitle}</h4>`, startRow);
      } else if (entry.contact) {
        const card = await this.createMemberCard(entry.contact, entry);
        parts.push(
          markup`<div class="col-lg-4 col-md-6 col-sm-12 col-12"><div class="member-item">${card}</div></div>`,
        );
      }

      const isHeadingNext = !!entries[index + 1]?.subtitle;
      if (isHeadingNext) {
        parts.push(markup`</div></div><div class="content-block">`);
      }
    }
    parts.push(markup`</div></div>`);
    return joinMarkup(parts);
  }

  private async createMemberCard(contact: Contact, entry: SquadRow): Promise<Markup> {
    const { userAccountId, firstName, lastName } = contact;
    const name = fullName({ firstName, lastName });
    const photo = this.createPhoto(contact, name, !!entry.useProfileImage);
    const text = markup`<div class="des"><strong>${name}</strong><span>${entry.clubRole ?? ''}</span></div>`;
    const encryptedId = entry.canMessage ? await this.emails.getEmbedEncryptedId(userAccountId) : '';
    if (!encryptedId) {
      return markup`<span class="emailWrap"><div class="avatar">${photo}</div>${text}</span>`;
    }

    const icon = markup`<i class="icon-email"></i>`;
    return markup`<a href="#" class="emailWrap" targetId="${encryptedId}"><div class="avatar">${photo}<span class="email">${icon}</span></div>${text}<div class="emailBoxMobile" title="${this.siteLanguage.translate('Write a message')}">${icon}</div></a>`;
  }

  /** The photo of a member, or their initials if it can't be shown. */
  private createPhoto(contact: Contact, name: string, isWanted: boolean): Markup {
    const { hasProfileImage, portraitSource } = contact;
    const canShowPhoto = isWanted && hasProfileImage && !hasRefusedPhotos(contact);
    return canShowPhoto && portraitSource
      ? markup`<img src="${toResizedImageUrl(portraitSource, 240)}" alt="" loading="lazy">`
      : markup`<span class="circle">${this.generalUtils.getInitials(name)}</span>`;
  }
}

/**
 * Combines a saved squad with the members' records, without people who have left or withdrawn their consent. Returns an
 * empty list if only headings would remain.
 */
export function squadRows(
  squad: readonly SquadEntry[] = [],
  members: ReadonlyMap<number, Contact>,
): SquadRow[] {
  const rows = squad.flatMap((entry): SquadRow[] => {
    const { userAccountId } = entry;
    // Only headings have no id.
    if (!userAccountId) return [entry];

    const contact = members.get(userAccountId);
    const canBeNamed = !!contact && !hasRefusedToBeNamed(contact);
    return canBeNamed ? [{ ...entry, contact }] : [];
  });
  const hasMembers = rows.some(({ contact }) => contact);
  return hasMembers ? rows : [];
}
