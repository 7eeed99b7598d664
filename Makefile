# make               builds all           make test   everything that must pass
# make run ARGS=...  the program          make bench  the benchmarks
# make demo          a connected prompt
# make fuzz TIME=600 hostile answers to the network client (needs clang++)
BUILD ?= build/release
CMAKE_FLAGS ?=
export CCACHE_BASEDIR := $(CURDIR)
export CCACHE_NOHASHDIR := 1

TIME ?= 600

.DEFAULT_GOAL := build

SHELL := /bin/bash
.SHELLFLAGS := -o pipefail -c

# Shows the progress of the first build; later only what is wrong.
define build-targets
@if [ -x $(BUILD)/src/tool/tervak ]; then \
  cmake --build $(BUILD) --target $(1) -- --quiet | { grep -v '^ninja: no work to do' >&2 || true; }; \
else cmake --build $(BUILD) --target $(1) >&2; fi
endef

.PHONY: configure build run demo test test-sanitized test-embedded bench fuzz format clean

configure:
	@scripts/install-packages
	@cmake -S . -B $(BUILD) -G Ninja $(CMAKE_FLAGS) >$(BUILD).log 2>&1 || { cat $(BUILD).log; exit 1; }

$(shell mkdir -p $(dir $(BUILD)))

build: configure
	@cmake --build $(BUILD)

run: configure
	$(call build-targets,tervak)
	@$(BUILD)/src/tool/tervak $(ARGS)

demo: configure
	$(call build-targets,tervak tervak-server)
	@BUILD=$(BUILD) scripts/demo

test: build
	@ctest --test-dir $(BUILD) --output-on-failure --parallel 4

test-sanitized:
	@$(MAKE) --no-print-directory test BUILD=build/sanitized CMAKE_FLAGS=-DTERVAK_SANITIZE=ON

# In another project, which has names of the library's own.
test-embedded: build
	@BUILD=$(BUILD) scripts/test-embedded

bench: build
	@for b in $(BUILD)/bench/bench_*; do [ ! -x $$b ] || $$b || exit 1; done

fuzz:
	@$(MAKE) --no-print-directory configure BUILD=build/fuzz CMAKE_FLAGS="-DCMAKE_CXX_COMPILER=clang++ \
	  -DTERVAK_FUZZ=ON -DTERVAK_SANITIZE=ON -DTERVAK_TESTS=OFF"
	@cmake --build build/fuzz --target fuzz_answers fuzz_seeds -- --quiet
	@mkdir -p build/fuzz/corpus
	@build/fuzz/tests/fuzz/fuzz_seeds build/fuzz/corpus
	@build/fuzz/tests/fuzz/fuzz_answers -max_total_time=$(TIME) -max_len=8192 build/fuzz/corpus tests/oranet/corpus

format:
	@git ls-files '*.h' '*.cpp' | xargs clang-format -i

clean:
	@rm -rf build
