declare module "*.css";

// What the publisher offers; build.mjs fills it in.
declare const DASHBOARD_ORIGINS: string[];
declare const HAS_MUSE_AI: boolean;
