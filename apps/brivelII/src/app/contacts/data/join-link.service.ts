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

/** Creates the links with which people join the club or a team. */
@Injectable({ providedIn: 'root' })
export class JoinLinkService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clipboard = inject(ClipboardService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly sharing = inject(ShareService);

  /** The code that people can type in place of the link. It is empty while no group accepts new members. */
  async code(contactLabel?: ContactLabel): Promise<string> {
    const label = contactLabel ?? (await this.known()).find(({ displayRegistration }) => displayRegistration);
    return label ? joinCode(label) : '';
  }

  /**
   * The group that people join if they aren't invited to a certain team: the only one that accepts new members, or else
   * the first one at the top of the tree. This is a team only if there is no group. Undefined if it doesn't accept new
   * members, such as a committee.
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
      void this.alerts.showMessage(undefined, 'more reg groups');
      return undefined;
    }
    // With the club's own code, people choose their team themselves.
    const code = label ? joinCode(label) : this.addressBook.currentClub.club;
    return `${Environment.webHost}/club/team/${code}`;
  }

  /**
   * The club's teams and groups. A new club has none, so an empty list is returned if none have loaded after a while.
   */
  private known(): Promise<ContactLabel[]> {
    const labels = this.labels.currentContactLabels.pipe(
      map((known) => known?.filter(isLive) ?? []),
      filter((known) => known.length > 0),
    );
    return firstValueFrom(race(labels, timer(PATIENCE).pipe(map(() => []))));
  }
}
