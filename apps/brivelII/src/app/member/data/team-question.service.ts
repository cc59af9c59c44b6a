import { inject, Injectable } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import { isLive, labelsById } from '@common/members';
import type { AddressLabel, Contact } from '@common/wire/contacts';
import { allocateUser } from '../member.screens';

/** Whoever lets somebody into the club is asked to find them a team, too. */
@Injectable({ providedIn: 'root' })
export class TeamQuestionService {
  private readonly alerts = inject(AlertsService);
  private readonly labels = inject(ContactLabelService);
  private readonly modals = inject(ModalService);

  /** Only for those who are on no team yet. Ends when the teams are closed again. */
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

  /** They play somewhere in the club, but on no team yet. */
  private async isWithoutTeam({ addressLabels: [first, ...others] }: Contact): Promise<boolean> {
    if (!first || !isLive(first) || first.clubRole.name !== 'Player') return false;
    const labels = labelsById(await firstDefinedValue(this.labels.currentContactLabels));
    const isTeam = ({ contactLabelId }: AddressLabel) => !!labels.get(contactLabelId)?.displayTeam;
    // Some clubs have no teams at all.
    const hasTeams = [...labels.values()].some((label) => label.displayTeam && isLive(label));
    return hasTeams && labels.has(first.contactLabelId) && ![first, ...others.filter(isLive)].some(isTeam);
  }
}
