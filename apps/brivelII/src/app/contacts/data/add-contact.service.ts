import { inject, Injectable } from '@angular/core';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { firstValueFrom } from 'rxjs';
import { addMemberOptions, invitePhoneContacts } from '../contacts.screens';
import { ContactLabelService } from './contact-label.service';

/** Brings new people into the club. */
@Injectable({ providedIn: 'root' })
export class AddContactService {
  private readonly account = inject(UserAccountService);
  private readonly labels = inject(ContactLabelService);
  private readonly rights = inject(RightsService).rights;
  private readonly modals = inject(ModalService);

  /** Offers the ways to do so, for a team or the whole club, and tells of each member who was added. */
  async showOptions(contactLabel?: ContactLabel, onAdded?: (contact: Contact) => void): Promise<void> {
    const way = await this.modals.open(addMemberOptions, { contactLabel }, bottomSheet);
    const added =
      way === 'fromContacts'
        ? await this.modals.open(invitePhoneContacts, { contactLabel })
        : way === 'individual'
          ? await this.addIndividual(contactLabel)
          : [];
    for (const contact of added ?? []) {
      onAdded?.(contact);
    }
  }

  private async addIndividual(contactLabel?: ContactLabel): Promise<Contact[]> {
    const { addressLabels } = this.account.getCurrentUser();
    const [{ createPlayer }, managed] = await Promise.all([
      import('@app/vimbly/vimbly.screens'),
      firstValueFrom(
        this.labels.getTeamsIManage(addressLabels, false, undefined, this.rights().canManageMembers),
      ),
    ]);
    const teamsList = managed.filter(({ displayTeam }) => displayTeam);
    const look = { ...bottomSheet, cssClass: 'bottom-sheet fullHeight', backdropDismiss: false };
    const answer = await this.modals.open(createPlayer, { newMember: true, contactLabel, teamsList }, look);
    return answer && 'added' in answer ? [answer.added as Contact] : [];
  }
}
