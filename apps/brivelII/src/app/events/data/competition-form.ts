import { parseUrl } from '@common/parse-url';
import { CRICKET, HOCKEY } from '@common/sports';
import type { Competition, CompetitionData } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import type { ImportedCell } from '../events.screens';

/** The platform from which league tables are read. Only hockey and cricket in the United Kingdom have one. */
export function leaguePlatform(
  { countryCode }: Pick<ClubRecord, 'countryCode'>,
  sportCodeId: number,
): 'hockeyUK' | 'cricketUK' | undefined {
  if (countryCode !== 'GB') return undefined;
  return sportCodeId === HOCKEY ? 'hockeyUK' : sportCodeId === CRICKET ? 'cricketUK' : undefined;
}

/** The competition with which the form begins. A new one gets the details from a league's export. */
export function initialCompetition(
  known: Competition | false,
  imported: ImportedCell | undefined,
): Competition {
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

/** Prepares a competition for saving: it belongs to this team, too, and has only valid web addresses. */
export function competitionToSave(competition: Competition, contactLabelId: number | undefined): Competition {
  const { competitionData, contactLabelIds, competitionLabels = [] } = competition;
  const known = contactLabelIds ?? competitionLabels.map((label) => label.contactLabelId);
  const teams = new Set([...known, ...(contactLabelId ? [contactLabelId] : [])]);
  const typed = competitionData.flId?.trim() ?? '';
  // The league's platform also identifies its tables by numbers.
  const flId = /^\d+$/.test(typed) ? typed : validWebAddress(typed);
  return {
    ...competition,
    title: competition.title.trim(),
    website: validWebAddress(competition.website),
    contactLabelIds: [...teams],
    competitionData: {
      ...competitionData,
      flId,
      ...(flId && { compType: competitionData.compType || 'League' }),
    },
  };
}

/** Adds "https://" if a person has left it out. Returns an empty text for anything but a web address. */
function validWebAddress(text: string): string {
  const typed = text.trim();
  if (!typed) return '';
  const address = /^[a-z][a-z\d+.-]*:(?!\d)/i.test(typed) ? typed : `https://${typed}`;
  return /^https?:$/.test(parseUrl(address)?.protocol ?? '') ? address : '';
}
