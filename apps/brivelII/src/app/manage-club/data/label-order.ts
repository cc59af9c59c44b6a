import type { ContactLabel } from '@common/wire/contacts';

/** A team, group or section as a row in the club's tree. */
export interface LabelRow {
  label: ContactLabel;
  /** The level of the row in the tree. 0 for rows at the top. */
  depth: number;
}

export interface TreePosition {
  parentContactLabelId: number;
  /** The position among the rows with the same parent, from 0 on. */
  orderIndex: number;
}

export function flattenTree(labels: readonly ContactLabel[], depth = 0): LabelRow[] {
  return labels.flatMap((label) => [{ label, depth }, ...flattenTree(label.childLabels ?? [], depth + 1)]);
}

/** Returns the index of the next row that isn't inside this one. */
export function endOfSubtree(rows: readonly LabelRow[], startIndex: number): number {
  const startDepth = rows[startIndex]?.depth ?? 0;
  const endIndex = rows.findIndex(({ depth }, index) => index > startIndex && depth <= startDepth);
  return endIndex === -1 ? rows.length : endIndex;
}

const isSection = ({ displayAddressBook, displayTeam }: ContactLabel) => displayAddressBook && !displayTeam;

function topLabels(rows: readonly LabelRow[]): ContactLabel[] {
  const topRows = rows.filter(({ depth }) => depth === 0);
  return topRows.map(({ label }) => label);
}

/** The section that contains everything else. Undefined if the club has none, because its teams stand side by side. */
export function rootSectionOf(rows: readonly LabelRow[]): ContactLabel | undefined {
  const [firstLabel, secondLabel] = topLabels(rows);
  const isOnlyLabel = !secondLabel;
  return firstLabel && isOnlyLabel && isSection(firstLabel) ? firstLabel : undefined;
}

/** Whether the club has several sections, so that a new team has to be in one of them. */
export function hasSections(rows: readonly LabelRow[]): boolean {
  const rootSection = rootSectionOf(rows);
  return rows.some(({ label }) => label !== rootSection && isSection(label));
}

/** Whether rows can stand at the top. They can't if one section contains everything else. */
export const allowsTopLevelRows = (rows: readonly LabelRow[]): boolean => !rootSectionOf(rows);

/**
 * Finds the new place of a row that was dropped, with everything below it. `sideways` decides whether it goes into the
 * row above, or into one of that row's parents. Returns undefined if nothing changes.
 */
export function findDropPosition(
  rows: readonly LabelRow[],
  from: number,
  to: number,
  sideways: number,
): TreePosition | undefined {
  const draggedRow = rows[from];
  if (!draggedRow) return undefined;

  const { rowsAbove, rowBelow } = rowsAroundDrop(rows, from, to);
  const topDepth = allowsTopLevelRows(rows) ? 0 : Math.min(1, draggedRow.depth);
  const isAboveRootSection = !rowsAbove.length && topDepth > 0;
  if (isAboveRootSection) return undefined;

  // The rows above and below limit how deep the row can be.
  const lastRowAbove = rowsAbove.at(-1);
  const maxDepth = lastRowAbove ? lastRowAbove.depth + 1 : 0;
  const minDepth = Math.max(topDepth, rowBelow?.depth ?? 0);
  const wantedDepth = draggedRow.depth + sideways;
  const newDepth = Math.min(maxDepth, Math.max(minDepth, wantedDepth));
  const newPosition = positionBelow(rowsAbove, newDepth);
  const isUnchanged = isSamePosition(newPosition, positionOf(draggedRow, rows));
  return isUnchanged ? undefined : newPosition;
}

/** The rows above and below the place of a drop, without the dragged row and everything in it. */
function rowsAroundDrop(rows: readonly LabelRow[], from: number, to: number) {
  const subtree = new Set(rows.slice(from, endOfSubtree(rows, from)));
  const otherRows = rows.filter((_, index) => index !== from);
  return {
    rowsAbove: otherRows.slice(0, to).filter((row) => !subtree.has(row)),
    rowBelow: otherRows.slice(to).find((row) => !subtree.has(row)),
  };
}

/** The position of a row that has this depth, and stands directly below the given rows. */
function positionBelow(rowsAbove: readonly LabelRow[], depth: number): TreePosition {
  const parentIndex = rowsAbove.map((row) => row.depth).lastIndexOf(depth - 1);
  const siblingsAbove = rowsAbove.slice(parentIndex + 1).filter((row) => row.depth === depth);
  return {
    parentContactLabelId: rowsAbove[parentIndex]?.label.contactLabelId ?? 0,
    orderIndex: siblingsAbove.length,
  };
}

function positionOf(row: LabelRow, rows: readonly LabelRow[]): TreePosition {
  const { parentContactLabelId } = row.label;
  const siblings = rows.filter(({ label }) => label.parentContactLabelId === parentContactLabelId);
  return { parentContactLabelId, orderIndex: siblings.indexOf(row) };
}

const isSamePosition = (a: TreePosition, b: TreePosition): boolean =>
  a.parentContactLabelId === b.parentContactLabelId && a.orderIndex === b.orderIndex;
