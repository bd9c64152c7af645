// Commands that program.ts doesn't have yet.
declare module "./program.ts" {
    interface AvailableUpdate {
        notes: string | null;
    }
}
export {};
