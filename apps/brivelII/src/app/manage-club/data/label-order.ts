import type { ContactLabel } from '@common/wire/contacts';

/** A team, group or section in the club's tree, as one of its rows. */
export interface LabelRow {
  label: ContactLabel;
  /** 0 at the top. */
  depth: number;
}

export interface LabelPlace {
  parentContactLabelId: number;
  /** 0 for the first below its parent. */
  orderIndex: number;
}

export function rowsOf(labels: readonly ContactLabel[], depth = 0): LabelRow[] {
  return labels.flatMap((label) => [{ label, depth }, ...rowsOf(label.childLabels ?? [], depth + 1)]);
}

/** The first row behind one and all that stands under it. */
export function endOf(rows: readonly LabelRow[], at: number): number {
  const end = rows.findIndex(({ depth }, index) => index > at && depth <= (rows[at]?.depth ?? 0));
  return end < 0 ? rows.length : end;
}

const isSection = ({ displayAddressBook, displayTeam }: ContactLabel) => displayAddressBook && !displayTeam;

const topOf = (rows: readonly LabelRow[]) => rows.flatMap(({ depth, label }) => (depth ? [] : label));

/** The section under which all else stands. A young club has none, but its teams side by side. */
export function rootOf(rows: readonly LabelRow[]): ContactLabel | undefined {
  const [top, another] = topOf(rows);
  return top && !another && isSection(top) ? top : undefined;
}

/** Whether the club is divided into sections, of which a new team needs one. */
export function hasSections(rows: readonly LabelRow[]): boolean {
  const root = rootOf(rows);
  return rows.some(({ label }) => label !== root && isSection(label));
}

/** Only where one section stands above everything else, nothing can stand beside it. */
export const mayStandOnTop = (rows: readonly LabelRow[]): boolean => !rootOf(rows);

/**
 * Where a row comes to stand that is dropped: below the row above it, or below one further up, as far as it was moved
 * to the side. What stands under it comes along. Undefined when it stays where it is.
 */
export function dropPlace(
  rows: readonly LabelRow[],
  from: number,
  to: number,
  sideways: number,
): LabelPlace | undefined {
  const dragged = rows[from];
  if (!dragged) return undefined;

  const family = new Set(rows.slice(from, endOf(rows, from)));
  const others = rows.filter((row) => row !== dragged);
  const above = others.slice(0, to).filter((row) => !family.has(row));
  const next = others.slice(to).find((row) => !family.has(row));
  const last = above.at(-1);
  const top = mayStandOnTop(rows) ? 0 : Math.min(1, dragged.depth);
  if (!last && top) return undefined;

  // Between a group and what stands under it there is only one place.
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
