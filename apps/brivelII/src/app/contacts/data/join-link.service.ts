import { inject, Service } from '@angular/core';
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

const LABELS_TIMEOUT_MS = 3000;

/** Creates the links with which people join the club or a team. */
@Service()
export class JoinLinkService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clipboard = inject(ClipboardService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly sharing = inject(ShareService);

  /** Returns the code that people can type in place of the link. It is empty if no group accepts new members. */
  async getJoinCode(contactLabel?: ContactLabel): Promise<string> {
    if (contactLabel) return joinCode(contactLabel);
    const labels = await this.loadLabels();
    const openLabel = labels.find(({ displayRegistration }) => displayRegistration);
    return openLabel ? joinCode(openLabel) : '';
  }

  /**
   * Returns the team or group that people join with a link. Without `contactLabel`, looks for a group that accepts new
   * members.
   */
  async findGroupToJoin(contactLabel?: ContactLabel): Promise<ContactLabel | undefined> {
    if (contactLabel) return contactLabel;

    const labels = await this.loadLabels();
    const openLabels = labels.filter(({ displayRegistration }) => displayRegistration);
    if (openLabels.length === 1) return openLabels[0];

    const topLabels = labels.filter(({ parentContactLabelId }) => parentContactLabelId === 0);
    const firstGroup = topLabels.find(({ displayTeam }) => !displayTeam);
    const groupToJoin = firstGroup ?? topLabels[0];
    return groupToJoin?.displayRegistration ? groupToJoin : undefined;
  }

  async shareClubLink(contactLabel?: ContactLabel): Promise<void> {
    const url = await this.createJoinLink(contactLabel);
    if (!url) return;

    const key = contactLabel ? 'addMember.joinXOnBrivelTeam' : 'addMember.joinXOnBrivel';
    const names = { clubName: this.addressBook.currentClub.title, teamName: contactLabel?.name ?? '' };
    const title = this.language.text(`${key}Heading`, names);
    const description = this.language.text(`${key}Description`, names);
    await this.sharing.shareWithOptions({ title, description, url }, { url });
  }

  async copyLink(contactLabel?: ContactLabel): Promise<void> {
    const url = await this.createJoinLink(contactLabel);
    if (url) {
      await this.clipboard.write({ string: url }, url);
    }
  }

  /** Creates a link to join the club or a team. Shows a message if the club has no teams and groups yet. */
  private async createJoinLink(contactLabel?: ContactLabel): Promise<string | undefined> {
    const groupToJoin = await this.findGroupToJoin(contactLabel);
    if (groupToJoin) return joinLink(joinCode(groupToJoin));

    const labels = await this.loadLabels();
    if (!labels.length) {
      void this.alerts.showMessage(undefined, 'more reg groups');
      return undefined;
    }
    // With the club's own code, people choose their team themselves.
    return joinLink(this.addressBook.currentClub.club);
  }

  /** Returns the club's teams and groups. Stops waiting after a while, because a new club has none. */
  private loadLabels(): Promise<ContactLabel[]> {
    const loadedLabels = this.labels.currentContactLabels.pipe(
      map((labels) => labels?.filter(isLive) ?? []),
      filter((labels) => labels.length > 0),
    );
    const emptyAfterTimeout = timer(LABELS_TIMEOUT_MS).pipe(map(() => []));
    return firstValueFrom(race(loadedLabels, emptyAfterTimeout));
  }
}

const joinLink = (code: string) => `${Environment.webHost}/club/team/${code}`;
