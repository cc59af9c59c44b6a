import { inject, Pipe, type PipeTransform } from '@angular/core';
import type { EventFixture } from '@common/wire/events';
import { SimpleScoreService } from '../data/simple-score.service';

/** Shows the result of a match on one line. */
@Pipe({ name: 'simpleScore', pure: false })
export class SimpleScorePipe implements PipeTransform {
  private readonly scores = inject(SimpleScoreService);

  transform(event: EventFixture, homeAway?: 'HOME' | 'AWAY', inWords = false): string {
    return this.scores.formatResult(event, homeAway, inWords);
  }
}
