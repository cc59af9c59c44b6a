import { inject, Service } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';

/** Requests to the same source are sent at most once within this time. */
const MIN_REQUEST_INTERVAL_MS = 1000;

/** Where posts come from: the club's social media accounts, or its members. */
export enum FeedSourceKind {
  facebookInstagram = 'facebookInstagram',
  twitter = 'twitter',
  brivel = 'brivel',
}

/** Remembers when each source of posts was asked, so that it isn't asked too often. */
@Service()
export class FeedSourcesService {
  private readonly clubs = inject(ClubService);

  /** For each club and source, the time until which its posts needn't be fetched again. */
  private readonly socialChecks = new Map<string, number>();
  /** The last request to each club's source. */
  private readonly lastSend = new Map<string, { sentAt: number; result: Promise<void> }>();

  /** Sends a request at most once a second. A second caller gets the result of the first request. */
  throttleRequest(source: FeedSourceKind, sendRequest: () => Promise<void>): Promise<void> {
    const key = this.sourceKey(source);
    const lastRequest = this.lastSend.get(key);
    if (lastRequest && Date.now() - lastRequest.sentAt < MIN_REQUEST_INTERVAL_MS) return lastRequest.result;

    const result = sendRequest();
    this.lastSend.set(key, { sentAt: Date.now(), result });
    return result;
  }

  needFetch(source: FeedSourceKind): boolean {
    const nextFetchAt = this.socialChecks.get(this.sourceKey(source)) ?? 0;
    return nextFetchAt < Date.now();
  }

  /** Remembers that a source was asked for new posts. `delay` is the time until it has to be asked again. */
  upsertWasChecked(source: FeedSourceKind, delay: number): void {
    this.socialChecks.set(this.sourceKey(source), Date.now() + delay);
  }

  forgetCheck(source: FeedSourceKind, club: string): void {
    this.socialChecks.delete(this.sourceKey(source, club));
  }

  forgetAllChecks(): void {
    this.socialChecks.clear();
  }

  private sourceKey(source: FeedSourceKind, club = this.clubs.getCurrentClub().club): string {
    return `${club} ${source}`;
  }
}
