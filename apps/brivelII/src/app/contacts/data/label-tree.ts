import { isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import { cmpStringsWithNumbers, compareValues } from './natural-order';

export interface LabelTree {
  /** The labels at the top of the tree. */
  roots: ContactLabel[];
  /** False if the tree is broken, because some labels are below each other in a circle. */
  hasNoCycle: boolean;
}

/** Builds a tree from copies of the labels. Everything below a missing label is left out. */
export function buildLabelTree(labels: readonly ContactLabel[], includeDeleted = false): LabelTree {
  const includedLabels = includeDeleted ? labels : labels.filter(isLive);
  const copies = includedLabels.map((label) => ({ ...label, childLabels: [] as ContactLabel[] }));
  const nodes = new Map(copies.map((node) => [node.contactLabelId, node]));
  const roots: ContactLabel[] = [];
  for (const node of nodes.values()) {
    const hasParent = node.parentContactLabelId > 0;
    if (hasParent) {
      nodes.get(node.parentContactLabelId)?.childLabels.push(node);
    } else {
      roots.push(node);
    }
  }
  for (const { childLabels } of nodes.values()) {
    childLabels.sort(compareSiblings);
  }
  roots.sort(compareRoots);
  const hasNoCycle = ![...nodes.values()].some((node) => isInCycle(node, nodes));
  return { roots, hasNoCycle };
}

/** Returns each label, followed by those below it. */
export function flattenLabels(nodes: readonly ContactLabel[]): ContactLabel[] {
  return nodes.flatMap((node) => [node, ...flattenLabels(node.childLabels ?? [])]);
}

const compareRoots = (a: ContactLabel, b: ContactLabel) =>
  compareValues(a.orderIndex, b.orderIndex) || cmpStringsWithNumbers(a.name, b.name);

const compareSiblings = (a: ContactLabel, b: ContactLabel) =>
  compareValues(a.orderIndex, b.orderIndex) || compareValues(a.name, b.name);

/** Whether the path from a label to the top of the tree never ends. */
function isInCycle(label: ContactLabel, labels: ReadonlyMap<number, ContactLabel>): boolean {
  const visitedIds = new Set<number>();
  let current: ContactLabel | undefined = label;
  while (current && !visitedIds.has(current.contactLabelId)) {
    visitedIds.add(current.contactLabelId);
    current = labels.get(current.parentContactLabelId);
  }
  const hasReachedTop = !current;
  return !hasReachedTop;
}

/**
 * Each season has its own copy of a label, with another id. Returns the ids of these copies, including the given one.
 * `currentOnly` limits them to the current and the previous season.
 */
export function labelIdsAcrossSeasons(
  contactLabelId: number,
  labels: readonly ContactLabel[],
  currentOnly = false,
): number[] {
  const labelMap = new Map(labels.map((label) => [label.contactLabelId, label]));
  const label = labelMap.get(contactLabelId);
  if (!label) return [];

  // `newSeasonId` is the id of a label's copy in the next season.
  const originalsByCopyId = new Map(labels.map((original) => [original.newSeasonId, original]));
  const findOriginal = (copy: ContactLabel) => originalsByCopyId.get(copy.contactLabelId);
  const findCopy = (original: ContactLabel) => labelMap.get(original.newSeasonId ?? 0);

  const visitedIds = new Set([contactLabelId]);
  if (currentOnly) {
    const isFromPastSeason = label.archiveSeasonId > 0;
    if (isFromPastSeason) return [];
    const [previousId] = followLabels(label, findOriginal, visitedIds);
    return previousId === undefined ? [contactLabelId] : [contactLabelId, previousId];
  }
  const laterIds = followLabels(label, findCopy, visitedIds);
  const earlierIds = followLabels(label, findOriginal, visitedIds);
  return [...laterIds, contactLabelId, ...earlierIds];
}

/** Follows a label's copies through the seasons, and returns their ids. `visitedIds` prevents an endless loop. */
function followLabels(
  label: ContactLabel,
  findNext: (label: ContactLabel) => ContactLabel | undefined,
  visitedIds: Set<number>,
): number[] {
  const ids: number[] = [];
  let next = findNext(label);
  while (next && !visitedIds.has(next.contactLabelId)) {
    visitedIds.add(next.contactLabelId);
    ids.push(next.contactLabelId);
    next = findNext(next);
  }
  return ids;
}
