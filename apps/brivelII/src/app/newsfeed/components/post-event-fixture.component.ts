import { booleanAttribute, Component, computed, inject, input } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { RightsService } from '@app/session/data/rights.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { StoreImageDirective } from '@app/shared/directives/store-image.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { TruncatePipe } from '@app/shared/pipes/truncate.pipe';
import { calcBackgroundImage, calcEvContactLabels, calcSportCode } from '@common/events';
import { isCricketMatch, outcomeOf, parseCricketScore, scoreText } from '@common/scores';
import type { EventFixture } from '@common/wire/events';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';

/** The match that a post is about, with its date, teams and score. */
@Component({
  selector: 'app-post-event-fixture',
  imports: [ionic, ClubCrestComponent, DateTimePipe, StoreImageDirective, TranslatePipe, TruncatePipe],
  templateUrl: './post-event-fixture.component.html',
  styleUrl: './post-event-fixture.component.css',
})
export class PostEventFixtureComponent {
  private readonly rights = inject(RightsService).rights;
  private readonly events = inject(EventFixtureService);
  private readonly modals = inject(ModalService);

  readonly eventFixtureId = input.required<number>();
  readonly currentUser = input<CurrentUser>();
  readonly currentClub = input.required<ClubRecord>();
  /** Hides the button that changes the club's cover, because it would lead away from an unfinished post. */
  readonly inEditor = input(false, { transform: booleanAttribute });

  private readonly labels = toSignal(inject(ContactLabelService).allContactLabels);
  /** The event is always loaded from the server, because its result may have been corrected. */
  protected readonly event = toSignal(
    toObservable(this.eventFixtureId).pipe(
      switchMap((id) => {
        const force = true;
        return this.events.getEvent(id, force);
      }),
    ),
  );
  private readonly contactLabel = computed(() => {
    const event = this.event();
    return event ? calcEvContactLabels(event, this.labels() ?? [])[0] : undefined;
  });
  protected readonly eventBackgroundUrl = computed(() => {
    const event = this.event();
    return event ? calcBackgroundImage(event, this.contactLabel(), this.currentClub()) : undefined;
  });
  /** The sport of this team, because a club may have several sports. */
  private readonly theSport = computed(() => {
    const label = this.contactLabel();
    return calcSportCode(this.currentClub(), label && [label]);
  });
  protected readonly resultCss = computed(() => {
    const event = this.event();
    return event ? outcomeOf(event) : undefined;
  });

  /** The two teams of the match, with the home team first. Undefined if none of them belongs to the club. */
  protected readonly sides = computed(() => {
    const event = this.event();
    const team = this.contactLabel();
    if (!event || !team) return undefined;

    const { homeFixture, homeScore, awayScore } = event;
    const ownSide = { name: team.name, isOurs: true };
    const otherSide = { name: event.opponent || event.title, isOurs: false };
    const [left, right] = homeFixture === 'Home' ? [ownSide, otherSide] : [otherSide, ownSide];
    // If it isn't known whether the match is at home, the club's own score comes first.
    const isPlaceKnown = homeFixture === 'Home' || homeFixture === 'Away';
    const scores = isPlaceKnown ? [homeScore, awayScore] : [awayScore, homeScore];
    if (isCricketMatch(event, this.theSport())) return { left, right, innings: scores.map(cricketScoreText) };
    return { left, right, score: scores.map((score) => scoreText(score)).join(' – ') };
  });
  protected readonly isPlayed = computed(() => !!this.resultCss());

  protected readonly canEditCover = computed(() => {
    const { branding, bannerImage } = this.currentClub();
    const hasStandardCover = !bannerImage || bannerImage.includes('Actual.png');
    const isCoverUnchanged = hasStandardCover || branding.bannerImageVisible === undefined;
    return !this.inEditor() && this.rights().canSetUpClub && isCoverUnchanged;
  });

  protected async editImages(event: Event): Promise<void> {
    event.stopPropagation();
    const { appBranding } = await import('@app/settings/settings.screens');
    await this.modals.open(appBranding, { section: 'cover' }, sidePanel);
  }
}

/** For example "142 - 6": the runs, and the wickets that were lost. */
function cricketScoreText(score: EventFixture['homeScore']): string {
  const { runs = 0, wickets = 0 } = parseCricketScore(score) ?? {};
  return `${runs} - ${wickets}`;
}
