/*
 * Edits a competition as a draft beside the saved version, and closes with the stored result.
 * Imported data goes into the draft alone, so the saved version remains a clean base for
 * comparison. Saving first loads the latest version, merges the three and stores the outcome.
 * Saving and deleting both leave the form open when a step gives no result, so the person's
 * changes are still there.
 */
import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { calcSportCode } from '@common/events';
import { mergeChanges } from '@common/merge-changes';
import type { ContactLabel } from '@common/wire/contacts';
import type { Competition, CompetitionData } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { competitionToSave, initialCompetition, leaguePlatform } from '../data/competition-form';
import { CompetitionsService } from '../data/competitions.service';
import type { ImportedCell } from '../events.screens';

/** The form for a league or cup in which a team plays, with the source of its table. */
@Component({
  selector: 'app-competition-form',
  imports: [ionic, ModalHeadComponent, ContactLabelIconComponent, TranslatePipe],
  templateUrl: './competition-form.page.html',
  styleUrl: './competition-form.page.css',
})
export class AddEditCompetitionComponent extends ModalScreen<Competition> {
  private readonly competitions = inject(CompetitionsService);
  private readonly alerts = inject(AlertsService);
  /**
   * Starts as noClub, so that the platform can be worked out before the club has loaded.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });

  /** The id of the competition. Undefined for a new one. */
  readonly competitionId = input<number>();
  readonly contactLabel = input<ContactLabel>();
  readonly importData = input<ImportedCell>();

  /** The competition before the changes. */
  private readonly savedCompetition = computed(() =>
    initialCompetition(this.competitions.getCompetitionById(this.competitionId() ?? -1), undefined),
  );
  /**
   * Follows the saved competition and the import: when either changes, the draft is built anew and
   * the changes typed so far are replaced.
   */
  protected readonly competition = linkedSignal(() =>
    initialCompetition(this.savedCompetition(), this.importData()),
  );
  /** The league platform that publishes the table. It depends on the club's sport and country. */
  protected readonly sportCountry = computed(() => {
    const team = this.contactLabel();
    // Without a team, undefined is passed instead of a list, so the sport code then rests on the
    // club alone.
    return leaguePlatform(this.club(), calcSportCode(this.club(), team && [team]));
  });
  /**
   * The id -1 marks a competition that isn't stored yet. The lookup above uses the same number
   * when no id is given.
   */
  protected readonly isNew = computed(() => this.competition().competitionId === -1);
  protected readonly competitionTypes = ['League', 'Cup'] as const;

  protected readonly save = new Task(async () => {
    // Read before the wait, so that the version sent to the service is also the base of the merge.
    const savedCompetition = this.savedCompetition();
    const latestVersion = await this.competitions.loadLatestVersion(savedCompetition);
    if (!latestVersion) return;

    // The draft is read after the wait, so changes made while the latest version was loading are
    // included. The merge receives the base, the draft and the latest version in that order.
    const changedCompetition = mergeChanges(savedCompetition, this.competition(), latestVersion);
    const result = await this.competitions.saveCompetition(
      competitionToSave(changedCompetition, this.contactLabel()?.contactLabelId),
    );
    // Closes just when the service returns a competition, and passes on that one instead of the
    // draft.
    if (result) {
      await this.close(result);
    }
  });

  /**
   * Asks first, and a refusal ends the task before anything is sent.
   */
  protected readonly deleteCompetition = new Task(async () => {
    const { competitionId, title } = this.competition();
    const isSure = await this.alerts.confirm(
      title,
      'events.addEditCompetition.deleteText',
      'events.addEditCompetition.delete',
    );
    if (!isSure) return;

    const isDeleted = await this.competitions.deleteCompetition(competitionId);
    if (isDeleted) {
      // Closes without a competition, which sets a deletion apart from a save for the opener.
      await this.close();
    }
  });

  /**
   * The merge is shallow: a nested object among the fields replaces the old one entirely.
   */
  protected changeCompetition(fields: Partial<Competition>): void {
    this.competition.update((competition) => ({ ...competition, ...fields }));
  }

  /**
   * Copies the current competitionData first, because passing just the changed fields to the
   * method above would drop the others.
   */
  protected changeCompetitionData(fields: Partial<CompetitionData>): void {
    const { competitionData } = this.competition();
    this.changeCompetition({ competitionData: { ...competitionData, ...fields } });
  }
}
