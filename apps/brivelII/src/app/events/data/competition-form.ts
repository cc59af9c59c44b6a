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
  if (sportCodeId === HOCKEY) return 'hockeyUK';
  return sportCodeId === CRICKET ? 'cricketUK' : undefined;
}

/** The competition that the form shows first. If it comes from an imported table, its details are filled in. */
export function initialCompetition(
  existing: Competition | false,
  imported: ImportedCell | undefined,
): Competition {
  const competition = existing || emptyCompetition();
  if (!imported) return competition;

  const importedTitle =
    importedText(imported, 'competitionName') || importedText(imported, 'leagueName') || imported.value || '';
  const isCup = /cup/i.test(importedText(imported, 'compType'));
  return {
    ...competition,
    title: competition.title || importedTitle,
    competitionData: {
      flId: null,
      leagueId: importedText(imported, 'leagueId'),
      competitionId: importedText(imported, 'competitionId'),
      compType: isCup ? 'Cup' : 'League',
    },
  };
}

export const emptyCompetition = (): Competition => ({
  competitionId: -1,
  title: '',
  description: '',
  website: '',
  competitionData: { flId: null, compType: '' },
  createdTimestamp: -1,
  editedTimestamp: -1,
  deletedTimestamp: -1,
  archiveSeasonId: 0,
});

function importedText({ srcData }: ImportedCell, fieldName: string): string {
  const value = srcData?.[fieldName];
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}

/** Prepares a competition for saving: adds the given team to its teams, and removes invalid web addresses. */
export function competitionToSave(competition: Competition, teamId: number | undefined): Competition {
  const { competitionData, contactLabelIds, competitionLabels = [] } = competition;
  const teamIds = new Set(contactLabelIds ?? competitionLabels.map((label) => label.contactLabelId));
  if (teamId) {
    teamIds.add(teamId);
  }
  const typedTable = competitionData.flId?.trim() ?? '';
  // A league table has a web address, or a number on the league's platform.
  const isTableNumber = /^\d+$/.test(typedTable);
  const flId = isTableNumber ? typedTable : validWebAddress(typedTable);
  const savedData: CompetitionData = { ...competitionData, flId };
  if (flId) {
    savedData.compType = competitionData.compType || 'League';
  }
  return {
    ...competition,
    title: competition.title.trim(),
    website: validWebAddress(competition.website),
    contactLabelIds: [...teamIds],
    competitionData: savedData,
  };
}

/** Adds "https://" if a person has left it out. Returns an empty text for anything but a web address. */
function validWebAddress(text: string): string {
  const typedAddress = text.trim();
  if (!typedAddress) return '';

  const hasProtocol = /^[a-z][a-z\d+.-]*:(?!\d)/i.test(typedAddress);
  const address = hasProtocol ? typedAddress : `https://${typedAddress}`;
  const protocol = parseUrl(address)?.protocol ?? '';
  return ['http:', 'https:'].includes(protocol) ? address : '';
}
