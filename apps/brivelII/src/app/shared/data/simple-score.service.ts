import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import {
  hasScore,
  inningsText,
  isCricketMatch,
  outcomeOf,
  parseCricketScore,
  scoreText,
} from '@common/scores';
import type { EventFixture } from '@common/wire/events';

type Match = Pick<EventFixture, 'homeScore' | 'awayScore' | 'homeFixture'>;

/** Formats the results of matches. */
@Injectable({ providedIn: 'root' })
export class SimpleScoreService {
  private readonly language = inject(LanguageService);

  /**
   * Returns a result such as "2 : 1", or the score of one side. In cricket, it is "145/6 ~ 146/3", or "won 146/3 to
   * 145/6" with `inWords`.
   */
  text(match: Match, side?: 'HOME' | 'AWAY', inWords = false): string {
    if (!hasScore(match)) return '';
    if (!isCricketMatch(match)) {
      if (side) return String(side === 'HOME' ? match.homeScore : match.awayScore);
      return `${match.homeScore} : ${match.awayScore}`;
    }

    const words = inWords && this.sentence(match).replace(/^We /, '');
    if (words) return words;

    const [home, away] = [parseCricketScore(match.homeScore), parseCricketScore(match.awayScore)];
    if (side) return inningsText(side === 'HOME' ? home : away);

    const bothBatted = home?.runs !== undefined && away?.runs !== undefined;
    return bothBatted ? `${inningsText(home)} ~ ${inningsText(away)}` : '';
  }

  /** Returns a translated sentence, such as "We won 3 to 1". */
  sentence(match: Match): string {
    const outcome = outcomeOf(match);
    if (!outcome) return '';

    const { sentence, result = '' } = parseCricketScore(match.homeScore)?.override ?? {};
    if (sentence) return sentence;

    const [home, away] = [match.homeScore, match.awayScore].map((score) => scoreText(score) || '0');
    const [ours, theirs] = match.homeFixture === 'Away' ? [away, home] : [home, away];
    // Name these outcomes, because leagues give different points for them than for a draw.
    if (['tie', 'wdraw', 'ldraw'].includes(result)) {
      return `${this.language.text(`events.result.outcomes.${result}`)}: ${ours}–${theirs}`;
    }
    return this.language.text(`event.result.${outcome}`, { ours, theirs });
  }
}
