/*
 * Names the events that KelEvent::GetType recognises, where the spelling of an enumerator is the
 * event's name itself, so renaming one turns events with the old name into "custom".
 */
#pragma once

// The events that the SDK itself knows; all others are the game's own.
// clang-format off
enum class KelEventName {
    // A new advertising event needs an entry here and one in ImpressionEvents in KelEvent.cpp;
    // with this one alone its type would be "app".
    app_install, app_open, rs_config_status, rs_config_refresh, rs_config_apply, ab_test_assignment, ab_test_exit,
    fs_shown, fs_trigger, fs_watched, fs_click, fs_failed, rv_shown, rv_watched, rv_click, rv_trigger, rv_failed,
    banner_shown, banner_click, thumbnail_shown, thumbnail_click, audio_ad_trigger, audio_ad_shown,
    audio_ad_clicked, audio_ad_watched, audio_ad_closed, audio_ad_failed, ad_revenue, ad_loaded,
    iap_initialization_started, iap_initialization, iap_product_fetch_failed, iap_started, iap_processing,
    iap_deferred, iap_failed, iap_canceled, iap_validated, iap_rewarded, iap_confirmed, iap_server_error,
    game_start, game_finish, noads_click, performance_metrics, item_transaction, funnel, attribution_changed,
    loading_time, close_banner_click, close_banner_purchase, close_banner_cancel, ao_trigger, ao_shown, ao_clicked,
    ao_watched, ao_failed, close_audio_ads_click, close_audio_ads_purchase, close_audio_ads_cancel, ad_flagged,
    ad_blocked, open_dvk_debugger, data_keyword_passing, fs_ad_review, rv_ad_review
};
// clang-format on
