import { quote } from './columns'
import type { Statement } from './Database'

/**
 * Creates the table that counts changes. Each connection has its own rows, so that none waits for another, and a change
 * counts as soon as others can see it. A transaction only counts once, because changing the same row thousands of times
 * gets slower each time.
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

/** Creates a trigger that counts the statements that change the table's records. */
export function countChangesOf(table: string): Statement {
  return {
    text: `CREATE OR REPLACE TRIGGER count_change AFTER INSERT OR UPDATE OR DELETE OR TRUNCATE ON ${quote(table)}
      FOR EACH STATEMENT EXECUTE FUNCTION count_change()`,
  }
}

/** The number of changes to each table. A table without a row hasn't changed since it was created. */
export const stampsQuery = 'SELECT name, sum(changes)::text AS changes FROM stamps GROUP BY name'

/** Merges the counts of closed connections. The sums stay the same. */
export const mergeStamps = `WITH deleted AS (
    DELETE FROM stamps WHERE connection > 0 AND connection NOT IN (SELECT pid FROM pg_stat_activity)
    RETURNING name, changes)
  INSERT INTO stamps SELECT name, 0, sum(changes) FROM deleted GROUP BY name
    ON CONFLICT (name, connection) DO UPDATE SET changes = stamps.changes + excluded.changes`
