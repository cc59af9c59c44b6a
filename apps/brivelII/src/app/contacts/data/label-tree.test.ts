/*
 * Checks how flat lists of labels become a sorted tree, and how a label's copies are traced
 * through the seasons. The trees are compared as flat lists of names, in which each parent comes
 * directly before what is below it.
 */
import type { ContactLabel } from '@common/wire/contacts';
import { expect, it } from 'vitest';
import { buildLabelTree, flattenLabels, labelIdsAcrossSeasons } from './label-tree';

/**
 * The index equals the id unless `more` replaces it, so labels are sorted by id by default.
 */
const label = (contactLabelId: number, name: string, parentContactLabelId = 0, more = {}) =>
  ({
    contactLabelId,
    name,
    parentContactLabelId,
    orderIndex: contactLabelId,
    deletedDate: -1,
    archiveSeasonId: 0,
    ...more,
  }) as ContactLabel;

const names = (labels: ContactLabel[], includeDeleted = false) =>
  flattenLabels(buildLabelTree(labels, includeDeleted).roots).map(({ name }) => name);

it('places labels below their parents, sorted by their index and then by name', () => {
  const first = { orderIndex: 1 };
  const labels = [
    label(11, '1st XI', 3, first),
    label(10, 'Tenth'),
    label(2, 'Second'),
    label(3, 'Team 10', 0, first),
    label(4, 'team 2', 0, first),
    label(12, 'Colts', 11),
  ];
  // Both teams have index 1 and come before Second with 2. Between them, 2 sorts before 10 as a
  // number, and capitals don't matter.
  expect(names(labels)).toEqual(['team 2', 'Team 10', '1st XI', 'Colts', 'Second', 'Tenth']);
});

it('leaves out deleted labels and everything below them', () => {
  const labels = [label(1, 'Gone', 0, { deletedDate: 5 }), label(2, 'Under it', 1), label(3, 'Astray', 99)];
  expect(names(labels)).toEqual([]);
  // Astray is missing even here, because its parent 99 isn't in the list.
  expect(names(labels, true)).toEqual(['Gone', 'Under it']);
});

it('builds the tree of a large club, and recognises labels that are below each other in a circle', () => {
  const sections = Array.from({ length: 30 }, (_, index) => label(index + 1, `Section ${index}`));
  const teams = Array.from({ length: 900 }, (_, index) =>
    label(1000 + index, `Team ${index}`, 1 + (index % 30)),
  );
  // The teams come before their sections, so the result can't depend on parents being listed
  // first.
  expect(names([...teams, ...sections])).toHaveLength(930);
  expect(buildLabelTree([...teams, ...sections]).hasNoCycle).toBe(true);

  // One and Other are each other's parents. Neither is a root, so the tree contains only Sound.
  const ring = [label(1, 'One', 2), label(2, 'Other', 1), label(3, 'Sound')];
  expect(buildLabelTree(ring).hasNoCycle).toBe(false);
  expect(names(ring)).toEqual(['Sound']);
});

it('finds the same label in other seasons', () => {
  const copied = (id: number, newSeasonId: number, archiveSeasonId: number) =>
    label(id, 'Under 12', 0, { newSeasonId, archiveSeasonId });
  // The copies form the chain 1, 2, 3, 4, and only the last is not archived.
  const labels = [copied(1, 2, 7), copied(2, 3, 8), copied(3, 4, 9), copied(4, 0, 0)];
  // Later copies come first, then the label itself, then earlier ones.
  expect(labelIdsAcrossSeasons(2, labels)).toEqual([3, 4, 2, 1]);
  expect(labelIdsAcrossSeasons(4, labels, true)).toEqual([4, 3]);
  // Label 2 is archived, so it has no current copies to return.
  expect(labelIdsAcrossSeasons(2, labels, true)).toEqual([]);
  expect(labelIdsAcrossSeasons(9, labels)).toEqual([]);
  // If the copies lead in a circle, the search ends.
  expect(labelIdsAcrossSeasons(1, [copied(1, 2, 0), copied(2, 1, 0)])).toEqual([2, 1]);
});
