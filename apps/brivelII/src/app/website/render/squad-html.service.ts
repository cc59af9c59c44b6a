import { inject, Injectable } from '@angular/core';
import { markup, type Markup } from '@app/platform/data/markup';
import { toResizedImageUrl } from '@app/platform/data/urls';
import { EmailService } from '@app/shared/data/email.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { fullName, hasRefusedPhotos, hasRefusedToBeNamed } from '@common/members';
import type { Contact, SquadEntry } from '@common/wire/contacts';
import type { BlockContact } from '@common/wire/website';
import { SiteLanguageService } from './site-language.service';

/** An entry of a squad: a member with their record, or a heading. */
export type SquadRow = SquadEntry & { contact?: Contact };

export const emptyMarkup = markup``;
const joinMarkup = (parts: Markup[]): Markup =>
  parts.reduce((all, part) => markup`${all}${part}`, emptyMarkup);

/**
 * Creates the HTML for members on the website. If visitors can write to a member, a click on the member's card opens
 * the message form.
 */
@Injectable({ providedIn: 'root' })
export class SquadHtmlService {
  private readonly emails = inject(EmailService);
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly generalUtils = inject(GeneralUtilsService);

  /** Returns the members of a team below their headings, as HTML. Display the result with the pipe `safe: 'own'`. */
  async buildTeamDataHtml(entries: readonly SquadRow[] = []): Promise<Markup> {
    if (!entries.length) return emptyMarkup;

    const row = markup`<div class="row">`;
    const parts: Markup[] = [markup`<div class="content-block">`];
    if (!entries[0]?.subtitle) {
      parts.push(row);
    }
    for (const [place, entry] of entries.entries()) {
      if (entry.subtitle) {
        parts.push(markup`<h4>${entry.subtitle}</h4>`, row);
      } else if (entry.contact) {
        const card = await this.createMemberCard(entry.contact, { ...entry, title: entry.clubRole ?? '' });
        parts.push(
          markup`<div class="col-lg-4 col-md-6 col-sm-12 col-12"><div class="member-item">${card}</div></div>`,
        );
      }
      if (entries[place + 1]?.subtitle) {
        parts.push(markup`</div></div><div class="content-block">`);
      }
    }
    parts.push(markup`</div></div>`);
    return joinMarkup(parts);
  }

  private async createMemberCard(
    contact: Contact,
    { title, useProfileImage, canMessage }: Pick<BlockContact, 'title' | 'useProfileImage' | 'canMessage'>,
  ): Promise<Markup> {
    const { userAccountId, firstName, lastName, portraitSource, hasProfileImage } = contact;
    const name = fullName({ firstName, lastName });
    const photo =
      useProfileImage && hasProfileImage && portraitSource && !hasRefusedPhotos(contact)
        ? markup`<img src="${toResizedImageUrl(portraitSource, 240)}" alt="" loading="lazy">`
        : markup`<span class="circle">${this.generalUtils.getInitials(name)}</span>`;
    const text = markup`<div class="des"><strong>${name}</strong><span>${title}</span></div>`;
    const id = canMessage ? await this.emails.getEmbedEncryptedId(userAccountId) : '';
    if (!id) {
      return markup`<span class="emailWrap"><div class="avatar">${photo}</div>${text}</span>`;
    }

    const icon = markup`<i class="icon-email"></i>`;
    return markup`<a href="#" class="emailWrap" targetId="${id}"><div class="avatar">${photo}<span class="email">${icon}</span></div>${text}<div class="emailBoxMobile" title="${this.siteLanguage.translate('Write a message')}">${icon}</div></a>`;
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
    if (!entry.userAccountId) return [entry];
    const contact = members.get(entry.userAccountId);
    return contact && !hasRefusedToBeNamed(contact) ? [{ ...entry, contact }] : [];
  });
  return rows.some(({ contact }) => contact) ? rows : [];
}
