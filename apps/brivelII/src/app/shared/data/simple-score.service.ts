import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { CRICKET, cricketScore, hasScore, inningsText, outcomeOf } from '@common/scores';
import type { EventFixture } from '@common/wire/events';

type Match = Pick<EventFixture, 'homeScore' | 'awayScore' | 'homeFixture'>;

/** Results in words. */
@Injectable({ providedIn: 'root' })
export class SimpleScoreService {
  private readonly language = inject(LanguageService);

  /** "2 : 1", or of one side "2". Of cricket "145/6 ~ 146/3", or `inWords` "won 146/3 to 145/6". */
  text(match: Match, sportCodeId: number, side?: 'HOME' | 'AWAY', inWords = false): string {
    if (!hasScore(match)) return '';
    if (sportCodeId !== CRICKET) {
      if (side) return String(side === 'HOME' ? match.homeScore : match.awayScore);
      return `${match.homeScore} : ${match.awayScore}`;
    }
    const words = inWords && this.sentence(match, sportCodeId).replace(/^We /, '');
    if (words) return words;
    const [home, away] = [cricketScore(match.homeScore), cricketScore(match.awayScore)];
    if (side) return inningsText(side === 'HOME' ? home : away);
    const bothBatted = home?.runs !== undefined && away?.runs !== undefined;
    return bothBatted ? `${inningsText(home)} ~ ${inningsText(away)}` : '';
  }

  /** "We won 3 to 1", in the person's language. */
  sentence(match: Match, sportCodeId: number): string {
    const outcome = outcomeOf(match, sportCodeId);
    if (!outcome) return '';
    const explained = sportCodeId === CRICKET && cricketScore(match.homeScore)?.override?.sentence;
    if (explained) return explained;
    const part = (score: Match['homeScore']) =>
      sportCodeId === CRICKET ? inningsText(cricketScore(score)) || '0' : String(score);
    const [home, away] = [part(match.homeScore), part(match.awayScore)];
    const [ours, theirs] = match.homeFixture === 'Away' ? [away, home] : [home, away];
    return this.language.text(`event.result.${outcome}`, { ours, theirs });
  }
}
