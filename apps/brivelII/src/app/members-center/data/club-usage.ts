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
  const days = members
    .filter((member) => isCurrentMember(member) && member.lastActiveTimestamp > 0)
    .map(({ lastActiveTimestamp }) => Math.max(0, Math.floor((now - lastActiveTimestamp) / DAY_MS)));
  return activityRanges.map(({ name, min, max }) => ({
    name: `membersCenter.usage.${name}`,
    value: days.filter((day) => min <= day && day <= max).length,
  }));
}

export function dataFromMembersAppInstalls(members: readonly Contact[]): UsageBucket[] {
  const count = (fits: (member: Contact) => boolean) =>
    members.filter((one) => isCurrentMember(one) && fits(one)).length;
  return [
    { name: 'iOS', value: count(({ iosApp }) => !!iosApp) },
    { name: 'Android', value: count(({ iosApp, androidApp }) => !iosApp && !!androidApp) },
    { name: 'membersCenter.usage.noApp', value: count(({ iosApp, androidApp }) => !iosApp && !androidApp) },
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
export function compareVersions(one: string, other: string): number {
  const [left, right] = [one, other].map((version) => version.split('.').map((part) => Number(part) || 0));
  for (let at = 0; at < Math.max(left?.length ?? 0, right?.length ?? 0); at++) {
    const difference = (left?.[at] ?? 0) - (right?.[at] ?? 0);
    if (difference) return difference;
  }
  return 0;
}

export function appVersionsReport(
  members: readonly Contact[],
  currentVersion: string,
  now = Date.now(),
): AppVersionsReport {
  const byVersion = new Map<string, number[]>();
  for (const { userAccountId, deleted, address, brivelSettings, lastActiveTimestamp } of members) {
    if (deleted !== -1 || address.deleted !== -1 || !brivelSettings?.appVersions) continue;
    if (now - lastActiveTimestamp >= ACTIVE_DAYS * DAY_MS) continue;
    const newest = Object.values(brivelSettings.appVersions)
      .filter((version) => version && version.length < 8)
      .reduce((best, version) => (compareVersions(version, best) > 0 ? version : best), '0');
    if (compareVersions(newest, '0') > 0) {
      byVersion.set(newest, [...(byVersion.get(newest) ?? []), userAccountId]);
    }
  }
  const data = new Map([...byVersion].sort(([one], [other]) => compareVersions(one, other)));
  const old = [...data].filter(([version]) => compareVersions(version, currentVersion) < 0);
  return { currentVersion, usersWithVersionsLess: old.flatMap(([, ids]) => ids).length, data };
}

/** Members count as active if they have used the app within this number of days. */
const ACTIVE_DAYS = 21;
