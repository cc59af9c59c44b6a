import { inject, Service } from '@angular/core';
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
@Service()
export class SimpleScoreService {
  private readonly language = inject(LanguageService);

  /**
   * Returns a result such as "2 : 1", or the score of one side. In cricket, it is "145/6 ~ 146/3", or "won 146/3 to
   * 145/6" with `inWords`.
   */
  formatResult(match: Match, side?: 'HOME' | 'AWAY', inWords = false): string {
    if (!hasScore(match)) return '';
    if (isCricketMatch(match)) return this.formatCricketResult(match, side, inWords);
    if (side) return String(side === 'HOME' ? match.homeScore : match.awayScore);
    return `${match.homeScore} : ${match.awayScore}`;
  }

  private formatCricketResult(match: Match, side: 'HOME' | 'AWAY' | undefined, inWords: boolean): string {
    const sentence = inWords && this.describeResult(match).replace(/^We /, '');
    if (sentence) return sentence;

    const home = parseCricketScore(match.homeScore);
    const away = parseCricketScore(match.awayScore);
    if (side) return inningsText(side === 'HOME' ? home : away);

    const haveBothBatted = home?.runs !== undefined && away?.runs !== undefined;
    return haveBothBatted ? `${inningsText(home)} ~ ${inningsText(away)}` : '';
  }

  /** Returns a translated sentence, such as "We won 3 to 1". */
  describeResult(match: Match): string {
    const outcome = outcomeOf(match);
    if (!outcome) return '';

    const { sentence, result = '' } = parseCricketScore(match.homeScore)?.override ?? {};
    if (sentence) return sentence;

    const homeScore = scoreText(match.homeScore) || '0';
    const awayScore = scoreText(match.awayScore) || '0';
    const isAway = match.homeFixture === 'Away';
    const ours = isAway ? awayScore : homeScore;
    const theirs = isAway ? homeScore : awayScore;
    // Name the kind of draw, because leagues give different points for each.
    const isSpecialDraw = ['tie', 'wdraw', 'ldraw'].includes(result);
    if (isSpecialDraw) {
      return `${this.language.text(`events.result.outcomes.${result}`)}: ${ours}–${theirs}`;
    }
    return this.language.text(`event.result.${outcome}`, { ours, theirs });
  }
}
