import { DAY_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';

export interface UsageBucket {
  name: string;
  value: number;
}

/** Groups of members by the number of full days since they last used the app. */
const activityRanges = [
  { name: 'last2', min: 0, max: 2 },
  { name: 'from3', min: 3, max: 5 },
  { name: 'from6', min: 6, max: 8 },
  { name: 'from9', min: 9, max: 12 },
  { name: 'from13', min: 13, max: 20 },
  { name: 'from21', min: 21, max: Infinity },
];

const isCurrentMember = ({ address }: Contact) => address.deleted === -1;

/** Counts the members in each of the `activityRanges`. Members who have never used the app aren't counted. */
export function dataFromMembers(members: readonly Contact[], now = Date.now()): UsageBucket[] {
  const daysSinceActive = members
    .filter((member) => isCurrentMember(member) && member.lastActiveTimestamp > 0)
    .map(({ lastActiveTimestamp }) => Math.max(0, Math.floor((now - lastActiveTimestamp) / DAY_MS)));
  return activityRanges.map(({ name, min, max }) => ({
    name: `membersCenter.usage.${name}`,
    value: daysSinceActive.filter((days) => min <= days && days <= max).length,
  }));
}

/** Counts the members who have the app on an iPhone, only on an Android phone, or on no phone. */
export function dataFromMembersAppInstalls(members: readonly Contact[]): UsageBucket[] {
  const currentMembers = members.filter(isCurrentMember);
  const iosMembers = currentMembers.filter(({ iosApp }) => iosApp);
  const androidMembers = currentMembers.filter(({ iosApp, androidApp }) => !iosApp && androidApp);
  const membersWithoutApp = currentMembers.filter(({ iosApp, androidApp }) => !iosApp && !androidApp);
  return [
    { name: 'iOS', value: iosMembers.length },
    { name: 'Android', value: androidMembers.length },
    { name: 'membersCenter.usage.noApp', value: membersWithoutApp.length },
  ];
}

/** The versions of the app that active members have. */
export interface AppVersionsReport {
  currentVersion: string;
  usersWithVersionsLess: number;
  /** The ids of the members for each version, with the oldest version first. */
  data: Map<string, number[]>;
}

/** Compares versions part by part, so that 2.10 comes after 2.9. */
export function compareVersions(versionA: string, versionB: string): number {
  const partsA = versionParts(versionA);
  const partsB = versionParts(versionB);
  for (let index = 0; index < Math.max(partsA.length, partsB.length); index++) {
    const difference = (partsA[index] ?? 0) - (partsB[index] ?? 0);
    if (difference) return difference;
  }
  return 0;
}

const versionParts = (version: string): number[] => version.split('.').map((part) => Number(part) || 0);

export function appVersionsReport(
  members: readonly Contact[],
  currentVersion: string,
  now = Date.now(),
): AppVersionsReport {
  const memberIdsByVersion = new Map<string, number[]>();
  for (const { userAccountId, deleted, address, brivelSettings, lastActiveTimestamp } of members) {
    const hasLeft = deleted !== -1 || address.deleted !== -1;
    const isInactive = now - lastActiveTimestamp >= ACTIVE_DAYS * DAY_MS;
    const version = newestVersion(brivelSettings?.appVersions ?? {});
    if (hasLeft || isInactive || !version) continue;

    const memberIds = memberIdsByVersion.get(version) ?? [];
    memberIdsByVersion.set(version, [...memberIds, userAccountId]);
  }
  const oldestFirst = [...memberIdsByVersion].sort(([versionA], [versionB]) =>
    compareVersions(versionA, versionB),
  );
  const outdatedMemberIds = oldestFirst
    .filter(([version]) => compareVersions(version, currentVersion) < 0)
    .flatMap(([, memberIds]) => memberIds);
  return {
    currentVersion,
    usersWithVersionsLess: outdatedMemberIds.length,
    data: new Map(oldestFirst),
  };
}

/** The newest version of the app on a member's devices, or an empty text if there is none. */
function newestVersion(versions: Record<string, string>): string {
  const appVersions = Object.values(versions).filter(
    (version) => version && version.length <= MAX_VERSION_LENGTH,
  );
  return appVersions.reduce(
    (newest, version) => (compareVersions(version, newest) > 0 ? version : newest),
    '',
  );
}

/** Longer texts aren't versions of the app. */
const MAX_VERSION_LENGTH = 7;

/** Members count as active if they have used the app within this number of days. */
const ACTIVE_DAYS = 21;
