import { computed, inject, signal } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { firstDefinedValue } from '@common/loadable';
import { isLive } from '@common/members';
import { withTimeout } from '@common/wait';
import type { ClubRecord } from '@common/wire/session';
import { of, timeout } from 'rxjs';
import { MIN_NAME_LENGTH } from './new-club-details';

/** A team in the form. If the team already exists on the server, `made` is its name there. */
export interface NewTeam {
  teamName: string;
  contactLabelId?: number;
  made?: string;
}

/** How long to wait for data that may not be on this device yet. */
export const LOADING_TIMEOUT_MS = 3000;

/** The first teams of a new club. */
export class NewClubTeams {
  private readonly labels = inject(ContactLabelService);

  readonly listTeam = signal<NewTeam[]>([{ teamName: '' }]);
  readonly anyTeamLessThan5 = computed(() =>
    this.listTeam().some(({ teamName }) => !!teamName.trim() && teamName.trim().length < MIN_NAME_LENGTH),
  );

  /** Two teams with the same name would confuse new members. */
  readonly hasDuplicateTeam = computed(() => {
    const names = this.listTeam().map(({ teamName }) => teamName.trim().toLowerCase());
    const enteredNames = names.filter(Boolean);
    return new Set(enteredNames).size < enteredNames.length;
  });

  /** Whether the club already has teams, so that this step can be skipped. */
  async hasTeams(club: ClubRecord | undefined): Promise<boolean> {
    if (club?.singleTeam) return true;

    // The teams may have been created on another device in the meantime.
    await withTimeout(this.labels.refreshLabels(), LOADING_TIMEOUT_MS);
    const labelsOrTimeout = this.labels.currentContactLabels.pipe(
      timeout({ first: LOADING_TIMEOUT_MS, with: () => of([]) }),
    );
    const contactLabels = await firstDefinedValue(labelsOrTimeout);
    return contactLabels.some((label) => label.displayTeam && isLive(label));
  }

  async saveTeams(sportCodeId: number): Promise<boolean> {
    for (const team of this.listTeam()) {
      const isSaved = await this.saveTeam(team, sportCodeId);
      if (!isSaved) return false;
    }
    return true;
  }

  /** Creates or renames a team on the server. Removes it if the person has deleted its name. */
  private async saveTeam(team: NewTeam, sportCodeId: number): Promise<boolean> {
    const name = team.teamName.trim();
    const nameOnServer = team.made ?? '';
    if (name === nameOnServer) return true;

    if (!name) {
      await this.removeTeam(this.listTeam().indexOf(team));
      return true;
    }

    const contactLabel = await this.labels.updateContactLabel({
      contactLabelId: team.contactLabelId ?? -1,
      name,
      parentContactLabelId: 0,
      displayTeam: true,
      displayRegistration: true,
      sportCodeId,
    });
    if (!contactLabel) return false;

    const savedTeam = { teamName: name, contactLabelId: contactLabel.contactLabelId, made: name };
    this.listTeam.update((teams) => teams.map((other) => (other === team ? savedTeam : other)));
    return true;
  }

  /**
   * Removes a team. If the person has returned to this step, the team may already exist on the server and is deleted
   * there, too.
   */
  async removeTeam(index: number): Promise<void> {
    const previousTeams = this.listTeam();
    const remainingTeams = previousTeams.filter((_, otherIndex) => otherIndex !== index);
    this.listTeam.set(remainingTeams.length ? remainingTeams : [{ teamName: '' }]);
    const contactLabelId = previousTeams[index]?.contactLabelId;
    if (!contactLabelId) return;

    const result = await this.labels.deleteContactLabel(contactLabelId);
    if (result !== 'Success') {
      this.listTeam.set(previousTeams);
    }
  }
}
