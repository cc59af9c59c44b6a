import { Component, computed, inject, input, output, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { GeneralModalService } from '@app/shared/data/general-modal.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { isWaiting } from '@common/members';
import { scoreText } from '@common/scores';
import type { EventFixture } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { map } from 'rxjs';
import { chooseInitialSection, type FixSection, type Segment } from '../data/fix-sections';

/** Shows the results and next matches of one team at a time. */
@Component({
  selector: 'app-results-fixtures',
  imports: [ionic, DateTimePipe, EventCardComponent, TranslatePipe],
  templateUrl: './results-fixtures.component.html',
  styleUrl: './results-fixtures.component.css',
})
export class ResultsFixturesComponent {
  private readonly pageOpener = inject(GotoPageService);
  private readonly general = inject(GeneralModalService);
  private readonly navigation = inject(NavController);
  protected readonly rights = inject(RightsService).rights;

  readonly fixSections = input.required<FixSection[]>();
  readonly currentClub = input.required<ClubRecord>();
  readonly calendar = output<true>();

  /** True if the club has yet to accept the person. Such a person gets no matches from the server. */
  protected readonly isAwaitingApproval = toSignal(
    inject(UserAccountService).member.pipe(map((member) => !!member && isWaiting(member))),
  );
  private readonly initialSelection = computed(() => chooseInitialSection(this.fixSections()));
  // The tab that the person has selected. It stays selected when the list of matches changes.
  private readonly selectedSegment = signal<Segment | undefined>(undefined);
  protected readonly selectedSectionId = signal(-1);
  protected readonly currentSegment = computed(
    () => this.selectedSegment() ?? this.initialSelection().segment,
  );
  protected readonly selectedSection = computed(
    () =>
      this.fixSections().find(
        ({ contactLabel }) => contactLabel.contactLabelId === this.selectedSectionId(),
      ) ?? this.initialSelection().section,
  );
  /** The team to name on the cards. An event can have several teams, but here only the selected one matters. */
  protected readonly selectedTeams = computed(() => [this.selectedSection()?.contactLabel ?? []].flat());
  protected readonly events = computed(() => this.selectedSection()?.[this.currentSegment()] ?? []);

  protected changeSegment(value: unknown): void {
    this.selectedSegment.set(value === 'fixtures' ? 'fixtures' : 'results');
  }

  /** Returns both teams and the score, with the home team first. */
  protected matchResult(event: EventFixture): { home: string; away: string; score: string } {
    const clubName = this.currentClub().title;
    const opponentName = event.opponent || event.title;
    const isAway = event.homeFixture === 'Away';
    return {
      home: isAway ? opponentName : clubName,
      away: isAway ? clubName : opponentName,
      score: `${scoreText(event.homeScore)} – ${scoreText(event.awayScore)}`,
    };
  }

  protected async openModal({ eventFixtureId }: EventFixture): Promise<void> {
    await this.pageOpener.open({
      appPath: `/app/club/s/events/open/${eventFixtureId}`,
      desktopPath: `/app/events/open-md/${eventFixtureId}`,
    });
  }

  protected async explainDocuments(): Promise<void> {
    await this.general.explainClubDocs(this.currentClub());
  }

  protected async goToDocuments(): Promise<void> {
    await this.navigation.navigateForward('/app/club/documents');
  }
}
