import { quote } from './columns'
import type { Statement } from './Database'

/**
 * Where changes are counted. Each connection counts in rows of its own: none waits for another, and a change
 * counts from the moment that others can see it. So a transaction counts once, however much it changes: a row that it
 * changes thousands of times takes longer each time.
 */
export const countingStatements: Statement[] = [
  {
    text: `CREATE TABLE IF NOT EXISTS stamps (name text, connection integer, changes bigint NOT NULL,
      PRIMARY KEY (name, connection))`,
  },
  {
    text: `CREATE OR REPLACE FUNCTION count_change() RETURNS trigger LANGUAGE plpgsql AS $$
      BEGIN
        INSERT INTO stamps VALUES (TG_TABLE_NAME, pg_backend_pid(), 1)
          ON CONFLICT (name, connection) DO UPDATE SET changes = stamps.changes + 1
            WHERE stamps.xmin <> pg_current_xact_id()::xid;
        RETURN NULL;
      END $$`,
  },
]

/** From then on every statement that changes records of the table counts. */
export function countChangesOf(table: string): Statement {
  return {
    text: `CREATE OR REPLACE TRIGGER count_change AFTER INSERT OR UPDATE OR DELETE OR TRUNCATE ON ${quote(table)}
      FOR EACH STATEMENT EXECUTE FUNCTION count_change()`,
  }
}

/** The changes of each table so far. One without a row hasn't changed since it was made. */
export const readStamps = 'SELECT name, sum(changes)::text AS changes FROM stamps GROUP BY name'

/** Puts together what connections counted that are gone; the sums stay as they are. */
export const gatherStamps = `WITH gone AS (
    DELETE FROM stamps WHERE connection > 0 AND connection NOT IN (SELECT pid FROM pg_stat_activity)
    RETURNING name, changes)
  INSERT INTO stamps SELECT name, 0, sum(changes) FROM gone GROUP BY name
    ON CONFLICT (name, connection) DO UPDATE SET changes = stamps.changes + excluded.changes`
