/** A column in a table of members. Downloads have the columns in the same order. */
export interface TableColumn {
  /** Whether the user can hide the column. */
  optional: boolean;
  visible: boolean;
  /** The width in pixels. */
  width: number;
}

export type TableColumns = Record<string, TableColumn>;

type ColumnShape = [optional: 0 | 1, visible: 0 | 1, width: number];

export function createColumns(shapes: Record<string, ColumnShape>): TableColumns {
  return Object.fromEntries(
    Object.entries(shapes).map(([key, [optional, visible, width]]) => [
      key,
      { optional: !!optional, visible: !!visible, width },
    ]),
  );
}

/** Applies the columns that the user has chosen before. Columns that no longer exist or can't be hidden are ignored. */
export function withStoredVisibility(columns: TableColumns, stored: string | undefined): TableColumns {
  if (!stored) return columns;
  try {
    const known = JSON.parse(stored) as TableColumns;
    return Object.fromEntries(
      Object.entries(columns).map(([key, column]) => [
        key,
        column.optional && known[key] ? { ...column, visible: known[key].visible } : column,
      ]),
    );
  } catch {
    return columns;
  }
}

/** Applies the user's selection of columns. Columns that can't be hidden always stay. */
export function withSelectedColumns(columns: TableColumns, keys: readonly string[]): TableColumns {
  const chosen = new Set(keys);
  // The second column of teams continues the first one.
  if (chosen.has('teamsDouble')) {
    chosen.add('teams');
  }
  return Object.fromEntries(
    Object.entries(columns).map(([key, column]) => [
      key,
      column.optional ? { ...column, visible: chosen.has(key) } : column,
    ]),
  );
}

/** The columns of the table with all members. */
export const membersCenterColumns = (): TableColumns =>
  createColumns({
    membershipId: [1, 0, 98],
    admin: [1, 1, 80],
    reFormComplete: [1, 0, 80],
    profile: [1, 1, 48],
    action: [0, 0, 28],
    firstName: [1, 1, 128],
    lastName: [1, 1, 200],
    teams: [1, 1, 300],
    teamsDouble: [1, 0, 300],
    seasonOptIn: [1, 0, 80],
    ehCovid: [0, 0, 48],
    pcMatch: [0, 0, 48],
    ngbReg: [0, 0, 48],
    email: [0, 1, 300],
    mobile: [1, 1, 162],
    dob: [1, 1, 130],
    gender: [1, 1, 98],
    occupation: [1, 1, 200],
    shirtNo: [1, 1, 76],
    position: [1, 1, 158],
    joined: [1, 0, 116],
    created: [1, 0, 116],
    active: [1, 1, 116],
    apps: [1, 1, 48],
    appVersion: [1, 0, 80],
    address: [1, 1, 484],
    city: [1, 1, 200],
    country: [1, 1, 100],
    postcode: [1, 1, 100],
    family: [1, 1, 400],
    notes: [1, 1, 300],
    brivelmail: [1, 0, 76],
  });
