import type { en } from "./en.ts";

export const zh: typeof en = {
    overview: "概览",
    proxies: "代理",
    profiles: "订阅",
    connections: "连接",
    rules: "规则",
    logs: "日志",
    checks: "检测",
    settings: "设置",
    pages: "页面",
    later: "{page}（稍后提供）",
    not_found: "没有这个页面",
    back_to_overview: "返回概览",

    running_for: "已运行",
    version: "版本",
    system: "系统",
    data_folder: "数据目录",
    asking: "…",
    failed: "没有响应：{reason}",

    recent_events: "最近事件",
    no_events: "窗口打开后还没有发生任何事件。",
    no_events_hint: "订阅、设置和内核的变化会实时显示在这里。",

    core_settings_changed: "内核设置已更改",
    settings_changed: "设置已更改",
    profiles_changed: "订阅已更改",
    proxies_changed: "代理已更改",
    notice: "通知",
    profile_switched: "已切换订阅",
    update_timer_set: "更新定时器已设置",
    profile_update_started: "开始更新订阅",
    profile_updated: "订阅已更新",
    core_state_changed: "内核状态已更改",
    open_problems_changed: "待处理问题已更改",
};
