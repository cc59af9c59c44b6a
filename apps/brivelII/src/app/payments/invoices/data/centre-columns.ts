/** A column in a table of members. Downloads have the columns in the same order. */
export interface TableColumn {
  /** Whether the user can hide the column. */
  optional: boolean;
  visible: boolean;
  /** The width in pixels. */
  width: number;
}

export type TableColumns = Record<string, TableColumn>;

/** A column in a short form for long lists, with 1 for yes and 0 for no. */
type ColumnShape = [optional: 0 | 1, visible: 0 | 1, width: number];

export function createColumns(shapes: Record<string, ColumnShape>): TableColumns {
  const columns = Object.entries(shapes).map(([key, [optional, visible, width]]) => {
    return [key, { optional: optional === 1, visible: visible === 1, width }] as const;
  });
  return Object.fromEntries(columns);
}

/**
 * Shows the columns that the user has chosen before. `storedColumns` is JSON from the device. Columns that no longer
 * exist or can't be hidden are ignored.
 */
export function withStoredVisibility(columns: TableColumns, storedColumns: string | undefined): TableColumns {
  if (!storedColumns) return columns;
  try {
    const previousColumns = JSON.parse(storedColumns) as TableColumns;
    const updatedColumns = Object.entries(columns).map(([key, column]) => {
      const previousColumn = column.optional ? previousColumns[key] : undefined;
      const visible = previousColumn ? previousColumn.visible : column.visible;
      return [key, { ...column, visible }] as const;
    });
    return Object.fromEntries(updatedColumns);
  } catch {
    return columns;
  }
}

/** Shows only the columns that the user has selected. Columns that can't be hidden always stay. */
export function withSelectedColumns(columns: TableColumns, selectedKeys: readonly string[]): TableColumns {
  const visibleKeys = new Set(selectedKeys);
  // The second column of teams continues the first one.
  if (visibleKeys.has('teamsDouble')) {
    visibleKeys.add('teams');
  }
  const updatedColumns = Object.entries(columns).map(([key, column]) => {
    const visible = column.optional ? visibleKeys.has(key) : column.visible;
    return [key, { ...column, visible }] as const;
  });
  return Object.fromEntries(updatedColumns);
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
