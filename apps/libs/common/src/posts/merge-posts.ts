import type { VimblyPost, VimblySection, VimblyTeamsheetPerson } from '../wire/vimbly';

/** The post as it is sent to the server, without data that only the open editor needs. */
export function postToSend(post: VimblyPost): VimblyPost {
  return { ...post, updateThumb: undefined, sections: post.sections.map(sentSection) };
}

function sentSection(section: VimblySection): VimblySection {
  if (section.type === 'EventInfo') return withoutLoadedMatch(section);
  if (section.type !== 'Players') return section;

  const withoutContacts = (people: VimblyTeamsheetPerson[] | undefined) =>
    people?.map((person) => ({ ...person, contact: undefined }));
  const teamsheet = withoutContacts(section.data.teamsheet);
  const subStaff = withoutContacts(section.data.subStaff);
  return { ...section, data: { ...section.data, teamsheet, subStaff } };
}

const withoutLoadedMatch = (section: VimblySection<'EventInfo'>): VimblySection => ({
  ...section,
  data: { ...section.data, eventFixture: undefined },
});

/** Whether two posts result in the same picture or video. */
export function hasSamePicture(post: VimblyPost, otherPost: VimblyPost): boolean {
  return pictureKey(post) === pictureKey(otherPost);
}

/** Everything that changes the picture of a post, as a text that can be compared. */
function pictureKey(post: VimblyPost): string {
  const { type, format, playMode, imageTimeoffset, postTemplateId, reelTemplateId, sections } =
    postToSend(post);
  const fields = [type, format, playMode, imageTimeoffset, postTemplateId, reelTemplateId, sections];
  return JSON.stringify(fields, sortFields);
}

/** These fields aren't compared. They say which part of a form is open, or who is in a photo. */
const fieldsWithoutEffect = ['mediaOptionsOpen', 'isVideo', 'resourceTags'];

function sortFields(name: string, value: unknown): unknown {
  if (fieldsWithoutEffect.includes(name)) return undefined;
  if (!isRecord(value)) return value;
  const fields = Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1));
  return Object.fromEntries(fields);
}

/**
 * Combines changes by two people, or on two devices. `base` is the post before these changes. Every changed field is kept.
 * If both changed the same field, `mine` is used.
 */
export function mergePosts(base: VimblyPost, mine: VimblyPost, theirs: VimblyPost): VimblyPost {
  const sent = postToSend(mine);
  const rest = merge(
    { ...base, sections: [] },
    { ...sent, sections: [] },
    { ...theirs, sections: [] },
    mine,
  ) as VimblyPost;
  return {
    ...rest,
    // Only the server changes these.
    vimblyPostId: theirs.vimblyPostId,
    directory: theirs.directory,
    thumbnailFileName: theirs.thumbnailFileName,
    status: theirs.status,
    generatedClubMediaId: theirs.generatedClubMediaId,
    generatedClubMedia: theirs.generatedClubMedia,
    modified: theirs.modified,
    created: theirs.created,
    sections: mine.sections.map((section, index) => {
      const of = ({ sections }: VimblyPost) => sections.find(({ type }) => type === section.type);
      const other = of(theirs);
      if (!other) return section;
      return withoutStaleMatch(merge(of(base), sent.sections[index], other, section) as VimblySection);
    }),
  };
}

/** `sent` is `mine` without the fields that aren't sent to the server. */
function merge(base: unknown, sent: unknown, theirs: unknown, mine: unknown): unknown {
  if (same(theirs, base) || same(theirs, sent)) return mine;
  if (same(sent, base)) return theirs;
  if (!isRecord(sent) || !isRecord(theirs) || !isRecord(mine)) return mine;

  const before = isRecord(base) ? base : {};
  const keys = new Set([...Object.keys(mine), ...Object.keys(theirs)]);
  return Object.fromEntries(
    [...keys]
      .map((key) => [key, merge(before[key], sent[key], theirs[key], mine[key])])
      .filter(([, value]) => value !== undefined),
  );
}

/** Removes the loaded match if somebody else has chosen another one. */
function withoutStaleMatch(section: VimblySection): VimblySection {
  if (section.type !== 'EventInfo') return section;
  const { eventFixture, eventFixtureId } = section.data;
  const isStale = !!eventFixture && eventFixture.eventFixtureId !== eventFixtureId;
  return isStale ? withoutLoadedMatch(section) : section;
}

const same = (one: unknown, other: unknown) => one === other || JSON.stringify(one) === JSON.stringify(other);

const isRecord = (value: unknown): value is Record<string, unknown> =>
  !!value && typeof value === 'object' && !Array.isArray(value);
