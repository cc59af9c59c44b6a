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
  const sentPost = postToSend(mine);
  const withoutSections = (post: VimblyPost) => ({ ...post, sections: [] });
  const merged = mergeValues({
    base: withoutSections(base),
    sent: withoutSections(sentPost),
    theirs: withoutSections(theirs),
    mine,
  }) as VimblyPost;

  const sections = mine.sections.map((section, index) => {
    const theirSection = findSection(theirs, section.type);
    if (!theirSection) return section;
    const mergedSection = mergeValues({
      base: findSection(base, section.type),
      sent: sentPost.sections[index],
      theirs: theirSection,
      mine: section,
    });
    return withoutStaleMatch(mergedSection as VimblySection);
  });
  return {
    ...merged,
    // Only the server changes these fields.
    vimblyPostId: theirs.vimblyPostId,
    directory: theirs.directory,
    thumbnailFileName: theirs.thumbnailFileName,
    status: theirs.status,
    generatedClubMediaId: theirs.generatedClubMediaId,
    generatedClubMedia: theirs.generatedClubMedia,
    modified: theirs.modified,
    created: theirs.created,
    sections,
  };
}

const findSection = (post: VimblyPost, type: VimblySection['type']) =>
  post.sections.find((section) => section.type === type);

/** One value in the different versions of a post. */
interface Versions {
  base: unknown;
  /** `mine` without the fields that aren't sent to the server. */
  sent: unknown;
  theirs: unknown;
  mine: unknown;
}

/** Returns the changed value. If it is a record that both people have changed, each of its fields is merged. */
function mergeValues({ base, sent, theirs, mine }: Versions): unknown {
  if (isSameValue(theirs, base) || isSameValue(theirs, sent)) return mine;
  if (isSameValue(sent, base)) return theirs;
  if (!isRecord(sent) || !isRecord(theirs) || !isRecord(mine)) return mine;

  const baseRecord = isRecord(base) ? base : {};
  const merged: Record<string, unknown> = {};
  for (const key of new Set([...Object.keys(mine), ...Object.keys(theirs)])) {
    const value = mergeValues({
      base: baseRecord[key],
      sent: sent[key],
      theirs: theirs[key],
      mine: mine[key],
    });
    if (value !== undefined) {
      merged[key] = value;
    }
  }
  return merged;
}

/** Removes the loaded match if somebody else has chosen another one. */
function withoutStaleMatch(section: VimblySection): VimblySection {
  if (section.type !== 'EventInfo') return section;
  const { eventFixture, eventFixtureId } = section.data;
  const isStale = !!eventFixture && eventFixture.eventFixtureId !== eventFixtureId;
  return isStale ? withoutLoadedMatch(section) : section;
}

const isSameValue = (value: unknown, otherValue: unknown) =>
  value === otherValue || JSON.stringify(value) === JSON.stringify(otherValue);

const isRecord = (value: unknown): value is Record<string, unknown> =>
  !!value && typeof value === 'object' && !Array.isArray(value);
