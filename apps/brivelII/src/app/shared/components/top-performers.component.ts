import { Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService, noClub } from '@app/session/data/club.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { Contact } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import type { ChartType, LeaderboardResults } from '../data/share-to.service';
import { ClubCrestComponent } from './club-crest.component';
import { UserImageComponent } from './user-image.component';

interface PodiumPlace {
  medal: 'silver' | 'gold' | 'bronze';
  member?: Contact;
  score: string;
}

/** A square card with the best three members of a team. `ShareToService` turns it into a picture. */
@Component({
  selector: 'app-top-performers',
  imports: [ionic, ClubCrestComponent, TranslatePipe, UserImageComponent],
  templateUrl: './top-performers.component.html',
  styleUrl: './top-performers.component.css',
})
export class TopPerformersComponent {
  readonly results = input.required<LeaderboardResults>();
  readonly chartType = input.required<ChartType>();

  protected readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly showLogo = computed(
    () => !!this.club().club && this.club().branding?.showLogo !== false,
  );
  protected readonly podiumPlaces = computed<PodiumPlace[]>(() => {
    const { silver, silverScore, gold, goldScore, bronze, bronzeScore } = this.results();
    return [
      { medal: 'silver', member: silver, score: formatScore(silverScore) },
      { medal: 'gold', member: gold, score: formatScore(goldScore) },
      { medal: 'bronze', member: bronze, score: formatScore(bronzeScore) },
    ];
  });
}

function formatScore(score = 0): string {
  return Math.round(score).toLocaleString('en');
}
