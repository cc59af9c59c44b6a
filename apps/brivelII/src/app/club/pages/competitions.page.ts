/*
 * Lists the club's competitions with the names of their teams, and opens a form in a side panel to
 * edit one. The constructor asks the service for a refresh, and the data arrives separately
 * through `competitionsOrFailure`. `rows` joins it with the contact labels for the list, while the
 * loading state receives the unchanged value and offers a retry.
 */
import { Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { CompetitionsService } from '@app/events/data/competitions.service';
import { competitionForm } from '@app/events/events.screens';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, sidePanel } from '@app/shared/modal.service';
import type { Competition } from '@common/wire/events';
import type { CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';

@Component({
  selector: 'app-competitions-manager',
  imports: [ionic, LoadingStateComponent, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'clubPage.competitions' | translate" />
    <ion-content>
      @if (rows(); as rows) {
        <ion-list>
          @for (row of rows; track row.competition.competitionId) {
            <ion-item button [detail]="true" (click)="editComp(row.competition)">
              <ion-label>
                <h3>{{ row.competition.title }}</h3>
                @if (row.competition.description; as text) {
                  <p>{{ text }}</p>
                }
                @if (row.teams) {
                  <p>{{ row.teams }}</p>
                }
              </ion-label>
            </ion-item>
          }
        </ion-list>
      }
      <app-loading-state
        icon="trophy"
        emptyTitle="clubPage.noCompetitions"
        emptyText="clubPage.noCompetitionsText"
        [value]="loadedCompetitions()"
        (retry)="competitions.reloadCompetitions()"
      />
    </ion-content>
  `,
})
export class CompetitionsManagerComponent extends ModalScreen<void> {
  /**
   * This is undefined until the labels emit for the first time. `rows` then uses an empty list, so
   * competitions can appear before their team names do.
   */
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  private readonly modals = inject(ModalService);
  protected readonly competitions = inject(CompetitionsService);
  protected readonly loadedCompetitions = toSignal(this.competitions.competitionsOrFailure);

  readonly currentUser = input.required<CurrentUser>();

  protected readonly rows = computed(() => {
    const labels = this.labels() ?? [];
    // Any falsy value, such as undefined before the first emission, becomes undefined and hides
    // the list. An empty array is kept, because it is truthy.
    const competitions = this.loadedCompetitions() || undefined;
    return competitions?.map((competition) => {
      const teamIds = new Set(competition.competitionLabels?.map(({ contactLabelId }) => contactLabelId));
      // Filtering the labels, instead of looking up each id, keeps the order of the labels and
      // drops ids without a label. With team ids 7, 3 and 9 and the labels 3 "Juniors" and 7
      // "Seniors", the text is "Juniors, Seniors". Without a match it is empty, and the template
      // omits the line.
      const teams = labels.filter(({ contactLabelId }) => teamIds.has(contactLabelId));
      return { competition, teams: teams.map(({ name }) => name).join(', ') };
    });
  });

  constructor() {
    super();
    // The refresh isn't awaited, so the page can render in the meantime with whatever the service
    // already holds.
    void this.competitions.refresh();
  }

  /**
   * The form gets only the id, not the competition from the row.
   */
  protected async editComp({ competitionId }: Competition): Promise<void> {
    await this.modals.open(competitionForm, { competitionId }, sidePanel);
  }
}
