/*
 * Filters the competitions from the shared service down to those labelled with the given team, and
 * shows them with buttons for their websites, cup rounds and tables. Creating the component starts
 * a refresh, and the results arrive through a signal, so the list updates without further calls.
 * Managers also get a button that leads through an optional choice to the competition form.
 */
import { Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { CompetitionsService } from '@app/events/data/competitions.service';
import { competitionForm } from '@app/events/events.screens';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Environment } from '@common/environment';
import type { ContactLabel } from '@common/wire/contacts';
import type { Competition } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';

/** The leagues and cups in which a team plays. */
@Component({
  selector: 'app-team-competitions',
  imports: [ionic, LoadingStateComponent, SafePipe, TranslatePipe],
  template: `
    <div class="head">
      <h2>{{ 'teamPage.competitions' | translate }}</h2>
      @if (isManager()) {
        <button type="button" (click)="addEditCompetitions()">
          {{ (competitions()?.length ? 'teamPage.edit' : 'teamPage.add') | translate }}
        </button>
      }
    </div>
    <div class="card list" [attr.aria-busy]="loadedCompetitions() === undefined">
      @for (competition of competitions(); track competition.competitionId) {
        <div class="row">
          <div>
            <h3>{{ competition.title }}</h3>
            @if (competition.description; as text) {
              <div class="soft" [innerHTML]="text | safe: 'html'"></div>
            }
          </div>
          @if (competition.website; as address) {
            <ion-button size="small" fill="outline" (click)="openLink(address)">
              {{ 'teamPage.website' | translate }}
            </ion-button>
          }
          @if (websiteId(competition, 'Cup'); as cup) {
            <ion-button size="small" fill="outline" (click)="openCompData(cup)">
              {{ 'teamPage.cup' | translate }}
            </ion-button>
          }
          @if (websiteId(competition, 'League'); as league) {
            <ion-button size="small" fill="outline" (click)="openTable(league, competition)">
              {{ 'teamPage.table' | translate }}
            </ion-button>
          }
        </div>
      } @empty {
        @if (competitions()) {
          <p class="row soft">{{ 'teamPage.noCompetitions' | translate }}</p>
        } @else {
          <app-loading-state
            [value]="loadedCompetitions()"
            (retry)="competitionsService.reloadCompetitions()"
          >
            <div class="row"><ion-skeleton-text /></div>
          </app-loading-state>
        }
      }
    </div>
  `,
  styles: `
    .card {
      margin-block-start: var(--space-3);
    }
    .row {
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      gap: var(--space-2);
      padding: var(--space-3) var(--space-4);
    }
    .row > div {
      flex: 1;
      min-inline-size: 50%;
    }
    h3 {
      font: var(--text-name);
    }
  `,
})
export class TeamCompetitionsComponent {
  protected readonly competitionsService = inject(CompetitionsService);
  private readonly modals = inject(ModalService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly sheets = inject(SheetsService);

  readonly contactLabel = input.required<ContactLabel>();
  readonly isManager = input.required<boolean>();

  /**
   * Undefined until the observable emits for the first time, which the template uses to mark the
   * card as busy. The loading state gets this unfiltered value, because the filtered list below no
   * longer tells loading from failure.
   */
  protected readonly loadedCompetitions = toSignal(this.competitionsService.competitionsOrFailure);
  protected readonly competitions = computed(() => {
    const { contactLabelId } = this.contactLabel();
    // One competition can have several labels, and a single match is enough. A competition without
    // labels belongs to no team here.
    const isOfTeam = ({ competitionLabels }: Competition) =>
      competitionLabels?.some((label) => label.contactLabelId === contactLabelId);
    // Turns a falsy failure value into undefined. The template then shows the loading state with
    // its retry, and the text about no competitions appears only for a list that has loaded and is
    // empty.
    const allCompetitions = this.loadedCompetitions() || undefined;
    return allCompetitions?.filter(isOfTeam);
  });

  constructor() {
    // Not awaited, as a constructor can't wait. The template reads the signal and doesn't need
    // this promise.
    void this.competitionsService.refresh();
  }

  /** The id of a competition on the league's or cup's website. Empty if the competition isn't of this kind. */
  protected websiteId({ competitionData }: Competition, kind: 'League' | 'Cup'): string {
    // For some competitions, this data is in `fixturesLive`.
    const { compType, flId } = { ...competitionData, ...competitionData?.fixturesLive };
    // Values in `fixturesLive` win because they are spread last. For example, `compType` "League"
    // outside and "Cup" with `flId` 7 inside give "7" for the cup and an empty string for the
    // league, so only the cup button appears.
    const isOfKind = compType === kind;
    return isOfKind && flId ? String(flId) : '';
  }

  /** Opens a website with the rounds of a cup. */
  protected async openCompData(cupId: string): Promise<void> {
    const page = `${Environment.competitionHost}/brivel/flPages/cup.jsp`;
    // Encoding keeps characters such as `&` in the id from starting another query parameter.
    await this.browser.openUrl(`${page}?divisionId=${encodeURIComponent(cupId)}`);
  }

  protected async openTable(leagueId: string, competition: Competition): Promise<void> {
    await this.competitionsService.openTable(leagueId, competition);
  }

  protected async openLink(address: string): Promise<void> {
    const hasProtocol = /^https?:/i.test(address);
    await this.browser.openUrl(hasProtocol ? address : `https://${address}`);
  }

  /**
   * Managers reach this through one button for both adding and editing. The form opens only after
   * a choice, and leaving the sheet without one changes nothing.
   */
  protected async addEditCompetitions(): Promise<void> {
    const contactLabel = this.contactLabel();
    const choice = await this.chooseCompetition();
    if (!choice) return;

    // An undefined id tells the form that there is no existing competition to edit. The team's
    // label is passed in both cases.
    const competitionId = choice === 'new' ? undefined : choice;
    await this.modals.open(competitionForm, { contactLabel, competitionId }, sidePanel);
  }

  /** Asks which competition to edit, or whether to add a new one. */
  private async chooseCompetition(): Promise<number | 'new' | undefined> {
    const competitions = this.competitions() ?? [];
    // With nothing to edit, a sheet with one entry would be pointless. A list that hasn't loaded
    // counts as empty too, which matches the button, as it then says "add".
    if (!competitions.length) return 'new';

    // Two competitions give three entries: their titles, with their ids as values, and then the
    // one for adding.
    return this.sheets.choose<number | 'new'>('teamPage.editAddCompetition', [
      ...competitions.map(({ title, competitionId }) => ({ label: title, value: competitionId })),
      { label: 'events.newEvent.addCompetition', value: 'new' },
    ]);
  }
}
