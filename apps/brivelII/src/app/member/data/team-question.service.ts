import { inject, Injectable } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import { isLive, labelsById } from '@common/members';
import type { AddressLabel, Contact } from '@common/wire/contacts';
import { allocateUser } from '../member.screens';

/** Asks administrators to put a newly accepted member on a team. */
@Injectable({ providedIn: 'root' })
export class TeamQuestionService {
  private readonly alerts = inject(AlertsService);
  private readonly labels = inject(ContactLabelService);
  private readonly modals = inject(ModalService);

  /** Asks only if the member isn't on a team yet. If the person agrees, this waits until they have chosen the teams. */
  async ask(member: Contact): Promise<void> {
    if (!(await this.isWithoutTeam(member))) return;
    const isSure = await this.alerts.confirm(
      'memberProfile.allocate',
      'memberProfile.allocateNow',
      'Yes',
      'No',
    );
    if (isSure) {
      await this.open(member);
    }
  }

  async open({ userAccountId }: Contact, adminView = false): Promise<void> {
    await this.modals.open(
      allocateUser,
      { userAccountId, adminView },
      { cssClass: 'modal-fullscreen-center' },
    );
  }

  /** Whether the member is a player of the club, but not on a team yet. */
  private async isWithoutTeam({ addressLabels: [first, ...others] }: Contact): Promise<boolean> {
    if (!first || !isLive(first) || first.clubRole.name !== 'Player') return false;
    const labels = labelsById(await firstDefinedValue(this.labels.currentContactLabels));
    const isTeam = ({ contactLabelId }: AddressLabel) => !!labels.get(contactLabelId)?.displayTeam;
    // Some clubs have no teams.
    const hasTeams = [...labels.values()].some((label) => label.displayTeam && isLive(label));
    return hasTeams && labels.has(first.contactLabelId) && ![first, ...others.filter(isLive)].some(isTeam);
  }
}
