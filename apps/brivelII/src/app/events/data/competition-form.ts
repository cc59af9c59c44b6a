import { parseUrl } from '@common/parse-url';
import { CRICKET, HOCKEY } from '@common/sports';
import type { Competition, CompetitionData } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import type { ImportedCell } from '../events.screens';

/** Two sports have a platform in the United Kingdom from which tables are read. */
export function leaguePlatform(
  { countryCode }: Pick<ClubRecord, 'countryCode'>,
  sportCodeId: number,
): 'hockeyUK' | 'cricketUK' | undefined {
  if (countryCode !== 'GB') return undefined;
  return sportCodeId === HOCKEY ? 'hockeyUK' : sportCodeId === CRICKET ? 'cricketUK' : undefined;
}

/** The competition to begin with, as a league's export names it. */
export function fromLeague(known: Competition | false, imported: ImportedCell | undefined): Competition {
  const competition: Competition = known || {
    competitionId: -1,
    title: '',
    description: '',
    website: '',
    competitionData: { flId: null, compType: '' },
    createdTimestamp: -1,
    editedTimestamp: -1,
    deletedTimestamp: -1,
    archiveSeasonId: 0,
  };
  if (!imported) return competition;

  const text = (name: string) => {
    const value = imported.srcData?.[name];
    return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
  };
  const title = text('competitionName') || text('leagueName') || imported.value || '';
  const competitionData: CompetitionData = {
    flId: null,
    leagueId: text('leagueId'),
    competitionId: text('competitionId'),
    compType: /cup/i.test(text('compType')) ? 'Cup' : 'League',
  };
  return { ...competition, title: competition.title || title, competitionData };
}

/** As it is saved: for this team too, and with addresses that may be opened. */
export function cleanCompetition(competition: Competition, contactLabelId: number | undefined): Competition {
  const { competitionData, contactLabelIds, competitionLabels = [] } = competition;
  const known = contactLabelIds ?? competitionLabels.map((label) => label.contactLabelId);
  const teams = new Set([...known, ...(contactLabelId ? [contactLabelId] : [])]);
  const typed = competitionData.flId?.trim() ?? '';
  // The league's platform also names its tables by numbers.
  const flId = /^\d+$/.test(typed) ? typed : webAddress(typed);
  return {
    ...competition,
    title: competition.title.trim(),
    website: webAddress(competition.website),
    contactLabelIds: [...teams],
    competitionData: {
      ...competitionData,
      flId,
      ...(flId && { compType: competitionData.compType || 'League' }),
    },
  };
}

/** People leave out the beginning. Whatever is no page of the web is left out. */
function webAddress(text: string): string {
  const typed = text.trim();
  if (!typed) return '';
  const address = /^[a-z][a-z\d+.-]*:(?!\d)/i.test(typed) ? typed : `https://${typed}`;
  return /^https?:$/.test(parseUrl(address)?.protocol ?? '') ? address : '';
}
