import { isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import { cmpStringsWithNumbers, compare } from './natural-order';

export interface LabelTree {
  roots: ContactLabel[];
  /** False if some labels are below each other in a circle, so that they have no place in the tree. */
  sound: boolean;
}

/** Builds a tree from copies of the labels. Everything below a missing label is left out. */
export function buildLabelTree(labels: readonly ContactLabel[], includeDeleted = false): LabelTree {
  const nodes = new Map<number, ContactLabel>();
  for (const label of labels) {
    if (includeDeleted || isLive(label)) {
      nodes.set(label.contactLabelId, { ...label, childLabels: [] });
    }
  }
  const roots: ContactLabel[] = [];
  for (const node of nodes.values()) {
    if (node.parentContactLabelId > 0) {
      nodes.get(node.parentContactLabelId)?.childLabels?.push(node);
    } else {
      roots.push(node);
    }
  }
  for (const { childLabels } of nodes.values()) {
    childLabels?.sort(bySibling);
  }
  return { roots: roots.sort(byPlace), sound: ![...nodes.values()].some((node) => isInRing(node, nodes)) };
}

/** Returns each label, followed by those below it. */
export function flatten(nodes: readonly ContactLabel[]): ContactLabel[] {
  return nodes.flatMap((node) => [node, ...flatten(node.childLabels ?? [])]);
}

const byPlace = (a: ContactLabel, b: ContactLabel) =>
  compare(a.orderIndex, b.orderIndex) || cmpStringsWithNumbers(a.name, b.name);

const bySibling = (a: ContactLabel, b: ContactLabel) =>
  compare(a.orderIndex, b.orderIndex) || compare(a.name, b.name);

function isInRing(label: ContactLabel, nodes: ReadonlyMap<number, ContactLabel>): boolean {
  const climbed = new Set<number>();
  let node: ContactLabel | undefined = label;
  while (node && !climbed.has(node.contactLabelId)) {
    climbed.add(node.contactLabelId);
    node = nodes.get(node.parentContactLabelId);
  }
  return !!node;
}

/**
 * The ids of the same label in other seasons: its later copies, the label itself, and then those from which it was
 * copied. With `currentOnly`, these are only a current label and the one from which it was copied.
 */
export function idsAcrossSeasons(
  contactLabelId: number,
  labels: readonly ContactLabel[],
  currentOnly = false,
): number[] {
  const byId = new Map(labels.map((label) => [label.contactLabelId, label]));
  const copiedFrom = new Map(labels.map((label) => [label.newSeasonId, label]));
  const label = byId.get(contactLabelId);
  if (!label || (currentOnly && label.archiveSeasonId > 0)) return [];

  const met = new Set([contactLabelId]);
  const follow = (next: (from: ContactLabel) => ContactLabel | undefined) => {
    const ids: number[] = [];
    for (let at = next(label); at && !met.has(at.contactLabelId); at = next(at)) {
      met.add(at.contactLabelId);
      ids.push(at.contactLabelId);
    }
    return ids;
  };
  const later = currentOnly ? [] : follow(({ newSeasonId }) => byId.get(newSeasonId ?? 0));
  const earlier = follow((from) => copiedFrom.get(from.contactLabelId));
  return [...later, contactLabelId, ...(currentOnly ? earlier.slice(0, 1) : earlier)];
}
