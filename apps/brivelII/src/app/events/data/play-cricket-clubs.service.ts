import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { Environment } from '@common/environment';
import type { PlayCricketClub } from '@common/wire/scorecards';
import { BehaviorSubject, type Observable } from 'rxjs';

/** The clubs on Play-Cricket, whose names are used for the sides of league matches. */
@Service()
export class PlayCricketClubsService {
  private readonly http = inject(HttpService);
  private readonly clubs = new BehaviorSubject<PlayCricketClub[] | undefined>(undefined);

  /** Loads the clubs once. Undefined until then. */
  getClubs(): Observable<PlayCricketClub[] | undefined> {
    const areLoaded = !!this.clubs.value;
    if (!areLoaded) {
      const address = `${Environment.webHost}/brivel/data/play-cricket/clubs.json?dt=${Date.now()}`;
      this.http.absoluteGetText(address).subscribe({
        next: (json) => this.publishClubs(json),
        // The error isn't reported, because the next call tries again.
        error: () => undefined,
      });
    }
    return this.clubs.asObservable();
  }

  private publishClubs(json: string): void {
    if (!json) return;
    try {
      this.clubs.next(JSON.parse(json) as PlayCricketClub[]);
    } catch {
      console.warn('The list of cricket clubs can’t be read');
    }
  }
}
