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
export function endOfSubtree(rows: readonly LabelRow[], at: number): number {
  const end = rows.findIndex(({ depth }, index) => index > at && depth <= (rows[at]?.depth ?? 0));
  return end < 0 ? rows.length : end;
}

const isSection = ({ displayAddressBook, displayTeam }: ContactLabel) => displayAddressBook && !displayTeam;

const topLabels = (rows: readonly LabelRow[]) => rows.flatMap(({ depth, label }) => (depth ? [] : label));

/** The section that contains everything else. Undefined if the club has none, because its teams stand side by side. */
export function rootSectionOf(rows: readonly LabelRow[]): ContactLabel | undefined {
  const [top, another] = topLabels(rows);
  return top && !another && isSection(top) ? top : undefined;
}

/** Whether the club has several sections, so that a new team has to be in one of them. */
export function hasSections(rows: readonly LabelRow[]): boolean {
  const root = rootSectionOf(rows);
  return rows.some(({ label }) => label !== root && isSection(label));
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
  const dragged = rows[from];
  if (!dragged) return undefined;

  const family = new Set(rows.slice(from, endOfSubtree(rows, from)));
  const others = rows.filter((row) => row !== dragged);
  const above = others.slice(0, to).filter((row) => !family.has(row));
  const next = others.slice(to).find((row) => !family.has(row));
  const last = above.at(-1);
  const top = allowsTopLevelRows(rows) ? 0 : Math.min(1, dragged.depth);
  if (!last && top) return undefined;

  // The rows above and below limit how deep the row can be.
  const [least, most] = [Math.max(top, next?.depth ?? top), last ? last.depth + 1 : 0];
  const depth = Math.min(most, Math.max(least, dragged.depth + sideways));
  const parentAt = above.map((row) => row.depth).lastIndexOf(depth - 1);
  const parentContactLabelId = above[parentAt]?.label.contactLabelId ?? 0;
  const orderIndex = above.slice(parentAt + 1).filter((row) => row.depth === depth).length;
  const place = { parentContactLabelId, orderIndex };
  const siblings = rows.filter(
    ({ label }) => label.parentContactLabelId === dragged.label.parentContactLabelId,
  );
  const isSame =
    parentContactLabelId === dragged.label.parentContactLabelId && siblings.indexOf(dragged) === orderIndex;
  return isSame ? undefined : place;
}
