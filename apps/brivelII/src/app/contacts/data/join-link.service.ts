import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ShareService } from '@app/platform/data/share.service';
import { Environment } from '@common/environment';
import { isLive, joinCode } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import { filter, firstValueFrom, map, race, timer } from 'rxjs';
import { AddressBookService } from './address-book.service';
import { ContactLabelService } from './contact-label.service';

const PATIENCE = 3000;

/** The link by which people come into the club, or onto a team. */
@Injectable({ providedIn: 'root' })
export class JoinLinkService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clipboard = inject(ClipboardService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly sharing = inject(ShareService);

  /** What people type instead of the link; nothing while no group is open for registration. */
  async code(contactLabel?: ContactLabel): Promise<string> {
    const label = contactLabel ?? (await this.known()).find(({ displayRegistration }) => displayRegistration);
    return label ? joinCode(label) : '';
  }

  /**
   * Where people go who join without being asked to a team: the only group that is open, or the first at the top; a
   * team only when there is nothing else. Undefined if that isn't open to newcomers, as a committee may not be.
   */
  async entrance(contactLabel?: ContactLabel): Promise<ContactLabel | undefined> {
    if (contactLabel) return contactLabel;

    const labels = await this.known();
    const open = labels.filter(({ displayRegistration }) => displayRegistration);
    if (open.length === 1) return open[0];

    const top = labels.filter(({ parentContactLabelId }) => parentContactLabelId === 0);
    const first = top.find(({ displayTeam }) => !displayTeam) ?? top[0];
    return first?.displayRegistration ? first : undefined;
  }

  async shareClubLink(contactLabel?: ContactLabel): Promise<void> {
    const url = await this.link(contactLabel);
    if (!url) return;

    const texts = contactLabel ? 'addMember.joinXOnBrivelTeam' : 'addMember.joinXOnBrivel';
    const names = { clubName: this.addressBook.currentClub.title, teamName: contactLabel?.name ?? '' };
    const title = this.language.text(`${texts}Heading`, names);
    const description = this.language.text(`${texts}Description`, names);
    await this.sharing.shareWithOptions({ title, description, url }, { url });
  }

  async copyLink(contactLabel?: ContactLabel): Promise<void> {
    const url = await this.link(contactLabel);
    if (url) {
      await this.clipboard.write({ string: url }, url);
    }
  }

  private async link(contactLabel?: ContactLabel): Promise<string | undefined> {
    const label = await this.entrance(contactLabel);
    const isReady = label || (await this.known()).length > 0;
    if (!isReady) {
      void this.alerts.tell(undefined, 'more reg groups');
      return undefined;
    }
    // By the club's own code people choose their team themselves.
    const code = label ? joinCode(label) : this.addressBook.currentClub.club;
    return `${Environment.webHost}/club/team/${code}`;
  }

  /** A new club has none, which is sure only after a while. */
  private known(): Promise<ContactLabel[]> {
    const labels = this.labels.currentContactLabels.pipe(
      map((known) => known?.filter(isLive) ?? []),
      filter((known) => known.length > 0),
    );
    return firstValueFrom(race(labels, timer(PATIENCE).pipe(map(() => []))));
  }
}
