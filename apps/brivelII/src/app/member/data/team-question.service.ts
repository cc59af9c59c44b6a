import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ModalService } from '@app/shared/modal.service';
import type { Contact } from '@common/wire/contacts';
import { allocateUser } from '../member.screens';

/** Asks administrators to put a newly accepted member on a team. */
@Service()
export class TeamQuestionService {
  private readonly alerts = inject(AlertsService);
  private readonly labels = inject(ContactLabelService);
  private readonly modals = inject(ModalService);

  /**
   * Asks whether to put a player on a team, unless they are on one already. If the person agrees, this waits until they
   * have chosen the teams.
   */
  async offerToChooseTeams(member: Contact): Promise<void> {
    const needsTeam = await this.labels.isPlayerWithoutTeam(member);
    if (!needsTeam) return;

    const isSure = await this.alerts.confirm(
      'memberProfile.allocate',
      'memberProfile.allocateNow',
      'Yes',
      'No',
    );
    if (isSure) {
      await this.openTeamChoice(member);
    }
  }

  async openTeamChoice({ userAccountId }: Contact, { adminView } = { adminView: false }): Promise<void> {
    await this.modals.open(
      allocateUser,
      { userAccountId, adminView },
      { cssClass: 'modal-fullscreen-center' },
    );
  }
}
