import { inject, Injectable } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { Reply } from '@common/wire/wire';
import { defer, type Observable, tap } from 'rxjs';

export type UserMarks = Reply<'getUserActions'>;

/** What the server remembers of a person's actions and choices; asked for once, when a screen first wants to know. */
@Injectable({ providedIn: 'root' })
export class UserMarksService {
  private readonly wss = inject(WebsocketService);
  private readonly club = inject(ClubService);
  private readonly held = this.club.hold<UserMarks>();
  private asked?: string;

  readonly marks: Observable<UserMarks | undefined> = defer(() =>
    this.held.pipe(
      tap((marks) => {
        if (!marks) void this.load();
      }),
    ),
  );

  change(change: (marks: UserMarks) => UserMarks): void {
    if (this.held.value) this.held.next(change(this.held.value));
  }

  private async load(): Promise<void> {
    const club = this.club.currentClubCode.value;
    if (!club || this.asked === club) return;
    this.asked = club;
    try {
      this.held.next(await this.wss.request('getUserActions', {}));
    } catch {
      // Whoever waits keeps waiting, so a tip simply does not show; the next one to ask tries again.
    } finally {
      if (this.asked === club) this.asked = undefined;
    }
  }
}
